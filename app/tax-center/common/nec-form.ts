// What Form 1099-NEC says besides its figures, for the statements that recipients get in place of the official form. From
// the form and its instructions, revision April 2025, which holds from tax year 2025 on until the IRS publishes another one;
// IRS Publication 1179 asks substitutes to carry these texts.

export const necForm = {
  /** The latest year for which this revision was compared with the official form. */
  newestYear: 2025,
  revision: 'Rev. April 2025',
  ombNumber: 'OMB No. 1545-0116',
  address: 'www.irs.gov/Form1099NEC',
  office: 'Department of the Treasury - Internal Revenue Service',
};

/**
 * The letters index the texts in copies, and recipientInstructions goes with 'B' alone. The type
 * exists only at compile time: a letter that arrives as plain text, from a request for instance,
 * has to be compared with 'B' and 'C' before it is used as a key, since any other one finds
 * undefined and reading its notice would throw.
 */
export type FormCopy = 'B' | 'C';

/**
 * What differs between the copies: whom the copy is for, and the notice that goes with it. For 'B'
 * that is "For Recipient" with the warning about penalties for income that isn't reported; for 'C'
 * it is "For Payer" with a pointer to the General Instructions. The two must not be swapped, as
 * each notice speaks to its own reader. Because the record is typed by FormCopy, a letter added
 * there doesn't compile until it has both texts here.
 */
export const copies: Record<FormCopy, { reader: string; notice: string }> = {
  B: {
    reader: 'For Recipient',
    notice:
      'This is important tax information and is being furnished to the IRS. If you are required to file a return, a negligence penalty or other sanction may be imposed on you if this income is taxable and the IRS determines that it has not been reported.',
  },
  C: {
    reader: 'For Payer',
    notice:
      'For Privacy Act and Paperwork Reduction Act Notice, see the current General Instructions for Certain Information Returns.',
  },
};

/** For Copy B. A heading, if the paragraph has one, stands before its text. */
export const recipientInstructions: readonly (readonly [heading: string, text: string])[] = [
  [
    '',
    'You received this form instead of Form W-2 because the payer did not consider you an employee and did not withhold income tax or social security and Medicare tax.',
  ],
  [
    '',
    'If you believe you are an employee and cannot get the payer to correct this form, report the amount shown in box 1 on the line for “Wages, salaries, tips, etc.” of Form 1040, 1040-SR, or 1040-NR. You must also complete Form 8919 and attach it to your return. For more information, see Pub. 1779, Independent Contractor or Employee.',
  ],
  [
    '',
    'If you are not an employee but the amount in box 1 is not self-employment (SE) income (for example, it is income from a sporadic activity or a hobby), report the amount shown in box 1 on the “Other income” line (on Schedule 1 (Form 1040)).',
  ],
  [
    'Recipient’s taxpayer identification number (TIN).',
    'For your protection, this form may show only the last four digits of your TIN (social security number (SSN), individual taxpayer identification number (ITIN), adoption taxpayer identification number (ATIN), or employer identification number (EIN)). However, the issuer has reported your complete TIN to the IRS.',
  ],
  ['Account number.', 'May show an account or other unique number the payer assigned to distinguish your account.'],
  [
    'Box 1.',
    'Shows nonemployee compensation. If the amount in this box is SE income, report it on Schedule C or F (Form 1040) if a sole proprietor, or on Form 1065 and Schedule K-1 (Form 1065) if a partnership, and the recipient/partner completes Schedule SE (Form 1040).',
  ],
  [
    'Note:',
    'If you are receiving payments on which no income, social security, and Medicare taxes are withheld, you should make estimated tax payments. See Form 1040-ES (or Form 1040-ES (NR)). Individuals must report these amounts as explained in these box 1 instructions. Corporations, fiduciaries, and partnerships must report these amounts on the appropriate line of their tax returns.',
  ],
  [
    'Box 2.',
    'If checked, consumer products totaling $5,000 or more were sold to you for resale, on a buy-sell, a deposit-commission, or other basis. Generally, report any income from your sale of these products on Schedule C (Form 1040).',
  ],
  [
    'Box 3.',
    'Shows your total compensation of excess golden parachute payments subject to a 20% excise tax. See your tax return instructions for where to report.',
  ],
  [
    'Box 4.',
    'Shows backup withholding. A payer must backup withhold on certain payments if you did not give your TIN to the payer. See Form W-9, Request for Taxpayer Identification Number and Certification, for information on backup withholding. Include this amount on your income tax return as tax withheld.',
  ],
  ['Boxes 5–7.', 'State income tax withheld reporting boxes.'],
  [
    'Future developments.',
    'For the latest information about developments related to Form 1099-NEC and its instructions, such as legislation enacted after they were published, go to www.irs.gov/Form1099NEC.',
  ],
  [
    'Free File Program.',
    'Go to www.irs.gov/FreeFile to see if you qualify for no-cost online federal tax preparation, e-filing, and direct deposit or payment options.',
  ],
];
