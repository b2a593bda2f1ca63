// Why customers get back what they paid by card or PayPal.
export const refundReasons: Record<string, string> = {
  customer_request: 'Customer Request',
  duplicate: 'Duplicate Payment',
  fraudulent: 'Fraudulent Transaction',
  order_canceled: 'Order Canceled',
  other: 'Other',
};

/** A reason from elsewhere stands as it is. */
export function formatRefundReason(reason: string | null): string {
  return refundReasons[reason ?? ''] ?? reason ?? '';
}
