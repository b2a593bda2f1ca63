// What the forms of this area change, and its lists show.
import { announcement } from '../../frame/browser/announcement.ts';

export const [retainersChanged, onRetainersChanged] = announcement();
export const [subscriptionsChanged, onSubscriptionsChanged] = announcement();
export const [subscriptionPlansChanged, onSubscriptionPlansChanged] = announcement();
export const [paymentPlansChanged, onPaymentPlansChanged] = announcement();
export const [checkoutLinksChanged, onCheckoutLinksChanged] = announcement();
export const [gatewaysChanged, onGatewaysChanged] = announcement();
