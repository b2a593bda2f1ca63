// The fields of a company's record, each named like its column.
import { branding, supportServiceUrl } from '../../../frame/browser/branding.ts';
import { type Content, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';

const industries = [
  'Agriculture',
  'Arts and entertainment',
  'Childcare',
  'Church',
  'Construction',
  'Consulting',
  'Education',
  'Finance and insurance',
  'Food and restaurants',
  'Health care',
  'Legal services',
  'Manufacturing',
  'Non-profit',
  'Real estate',
  'Retail',
  'Technology',
  'Transportation',
  'Travel and hospitality',
  'Wholesale',
];

/** The 29th of February stands for the last day of that month. */
const yearEnds = [31, 29, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31].map((day, month) => {
  const name = new Date(2024, month, day).toLocaleDateString('en-US', { month: 'long' });
  return [`${String(month + 1).padStart(2, '0')}-${day}`, month === 1 ? `End of ${name}` : `${name} ${day}`] as const;
});

export function informationFields(): TemplateResult {
  return html`<div class="form-grid">
    <label class="field wide"><span>Company name</span>
      <input class="form-input" id="companyName" name="name" maxlength="255" autocomplete="organization" required></label>
    <label class="field wide"><span>Address</span>
      <input class="form-input" id="companyAddress" name="address" autocomplete="street-address" maxlength="255"></label>
    ${textField('companyCity', 'city', 'City')}${textField('companyState', 'state', 'State')}
    ${textField('companyZip', 'zip', 'ZIP')}${textField('companyCountry', 'country', 'Country')}
    ${textField('companyPhone', 'phone', 'Phone', 'tel')}${textField('companyEmail', 'email', 'Email', 'email')}
    ${textField('companyWebsite', 'website', 'Website')}${textField('companyTaxId', 'tax_id', 'Tax ID')}
    <label class="field"><span>Industry</span>
      <input class="form-input" id="companyIndustry" name="industry" list="companyIndustries" maxlength="255" autocomplete="off">
      <datalist id="companyIndustries">${industries.map((industry) => html`<option value=${industry}></option>`)}</datalist></label>
    ${textField('companyStatementSigner', 'statement_signer_name', 'Signs statements for donors and families')}
    ${textField('companyStatementSignerTitle', 'statement_signer_title', "Signer's title")}
    ${textField('companyFormationDate', 'formation_date', 'Founded on', 'date')}
    <label class="field"><span>Fiscal year ends</span>
      <select class="form-select" id="companyFiscalYear" name="fiscal_year_end">${choices(yearEnds)}</select></label>
  </div>`;
}

export function preferenceFields(
  currencies: readonly { currency_code: string; currency_name: string }[],
): TemplateResult {
  const codes = currencies.map(({ currency_code: code, currency_name: name }) => [code, `${code} - ${name}`] as const);
  return html`${choiceRow(
    'companyAccountingMethod',
    'accounting_method',
    'Accounting method',
    'What reports go by unless you choose otherwise there.',
    [
      ['accrual', 'Accrual'],
      ['cash', 'Cash'],
    ],
  )}
    ${choiceRow(
      'companyReportingStandard',
      'reporting_standard',
      'Reporting standard',
      'What statements and their parts are called.',
      [
        ['gaap', 'US GAAP'],
        ['ifrs', 'IFRS'],
        ['fasb_958', 'Non-profit (FASB 958)'],
        ['gasb', 'Government (GASB)'],
      ],
    )}
    ${choiceRow('companyCurrency', 'base_currency', 'Currency', 'For connected services. Documents are booked in US dollars.', codes)}
    <label class="setting"><span><strong>Allow draft invoices</strong><p>A draft can be changed freely and isn't in the books yet.</p></span>
      <input type="checkbox" class="switch" id="companyAllowDraftInvoices" name="allow_draft_invoices"></label>
    ${choiceRow(
      'companyDefaultInvoiceStatus',
      'default_invoice_status',
      'Enter in a new invoice',
      'The other one has a button of its own.',
      [
        ['draft', 'Saves a draft'],
        ['sent', 'Saves and finalizes'],
      ],
    )}
    <div class="setting"><span><strong id="companyIncomeAccountTitle">Usual income account</strong>
        <p>For invoice lines that name none, and whose product names none.</p></span>
      <div class="setting-choice"><select class="form-select" id="companyDefaultIncomeAccount" name="default_income_account_id"
        aria-labelledby="companyIncomeAccountTitle"></select></div></div>
    <label class="setting"><span><strong>Withheld from estimates of contract prices, in percent</strong>
        <p>For bonuses, rebates and refunds of revenue contracts that say nothing else.</p></span>
      <input class="form-input" type="number" min="0" max="100" step="0.01" id="companyConstraintPercent"
        name="default_var_consideration_constraint_pct"></label>`;
}

export function emailFields(onMethod: () => void): TemplateResult {
  return html`<label class="setting"><span><strong>Send invoices and estimates with</strong><p id="emailMethodHelp"></p></span>
      <select class="form-select" id="companyEmailMethod" name="email_method" @change=${onMethod}>
        ${choices([
          ['relay', branding().features.relayService],
          ['smtp', 'Your mail server'],
          ['mailto', 'Your mail program'],
        ])}</select></label>
    <div class="form-grid" id="sentMailSection">
      <div id="replyToSection">${textField('companyReplyToEmail', 'reply_to_email', 'Replies go to', 'email')}</div>
      <div id="thankYouUrlSection">${textField('companyThankYouUrl', 'invoice_thank_you_url', 'Page after a payment', 'url')}</div>
    </div>
    <div class="form-grid" id="smtpConfigSection">
      ${textField('companySmtpHost', 'smtp_host', 'Mail server')}${textField('companySmtpPort', 'smtp_port', 'Port')}
      ${textField('companySmtpUser', 'smtp_user', 'User name')}
      <label class="field"><span>Password</span><input class="form-input" type="password" id="companySmtpPassword"
        name="smtp_password" autocomplete="new-password" placeholder="Stays as it is"></label>
      ${textField('companySmtpFromName', 'smtp_from_name', "Sender's name")}
      ${textField('companySmtpFromEmail', 'smtp_from_email', "Sender's address", 'email')}
      <label class="checkbox"><input type="checkbox" id="companySmtpSecure" name="smtp_secure"> Encrypted connection</label>
    </div>`;
}

/** The maker's service takes no attachments, and invoices have their PDF with them. */
export function emailHelp(method: string): string {
  if (method === 'smtp')
    return 'Automatically sends invoices via your configured SMTP email server. Full control over sender details.';
  const opens =
    'Opens your default email app with invoice details pre-filled. You manually click "Send" to send the invoice.';
  if (method !== 'relay') return opens;
  const { relayService } = branding().features;
  return supportServiceUrl()
    ? `Reminders, links and other messages without attachments are sent at once by ${relayService}. Invoices and estimates, which come with a PDF, open in your own email app.`
    : `${relayService} is not available in this installation. ${opens}`;
}

function choiceRow(
  id: string,
  name: string,
  title: string,
  hint: Content,
  offered: readonly (readonly [string, string])[],
): TemplateResult {
  return html`<label class="setting"><span><strong>${title}</strong>${hint ? html`<p>${hint}</p>` : nothing}</span>
    <select class="form-select" id=${id} name=${name}>${choices(offered)}</select></label>`;
}

const choices = (offered: readonly (readonly [string, string])[]): TemplateResult[] =>
  offered.map(([value, text]) => html`<option value=${value}>${text}</option>`);

function textField(id: string, name: string, title: string, type = 'text'): TemplateResult {
  return html`<label class="field"><span>${title}</span>
    <input class="form-input" type=${type} id=${id} name=${name} maxlength="255" autocomplete="off"></label>`;
}
