/** Tries a template on a made-up person before it goes to anyone. */
import { companyList, type CompanyRow } from '#book/companies/shared/company-list.ts';
import { ask } from '#core/page/ask.ts';
import { rewriteInto, show, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, pageHead, select } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { sub } from '#mail/templates/shared/merge-variables.ts';
import { followupTemplates, renderPreview, type Followup } from '#mail/templates/shared/template.ts';
import { testFollowUp } from '../shared/queue-routes.ts';
import { byId, enable, mailFrame, options, runLine, sayRun } from './parts.ts';

let templates: Followup[] = [];
let companies: CompanyRow[] = [];
let signature = '';
const noCompany = { value: '', label: '— no company / sample data —' };
/** No picker is of use with more. */
const mostCompanies = 2000;

const chosen = (): Followup | undefined => templates.find(({ id }) => id === typed('testTemplate'));

function testValues(): Record<'FirstName' | 'LastName' | 'Email' | 'Company' | 'Url' | 'companyId' | (string & {}), string> {
  const [companyId, site] = [typed('testCompany'), typed('testUrl')];
  return {
    FirstName: typed('testFirst') || 'Test',
    LastName: typed('testLast') || 'User',
    Email: typed('testEmail') || 'test@example.com',
    Company: companyId ? (companies.find(({ id }) => id === companyId)?.name ?? '') : 'Test Co',
    Url: site,
    URL: site,
    companyId,
    signature,
    prev_subject: '',
    JobTitle: '',
  };
}

export function _testSubstitute(text: string | undefined, into: 'html' | 'subject' = 'html'): string {
  return sub(text, testValues(), 'INSERTTABLE', { into });
}

export function _testOpen(place: HTMLElement): Promise<void> {
  const update = call('updateTest');
  const line = (label: string, id: string, placeholder: string) => field({ label, input: update, more: { id, placeholder } });
  const run = button({
    label: 'Run',
    icon: 'play',
    kind: 'primary',
    disabled: true,
    press: call('runTest'),
    more: { id: 'testRunBtn', title: 'Writes the test email as a file' },
  });
  if (!byId('testTemplate'))
    place.innerHTML = html`${pageHead({ title: 'Test a template', actions: run })}<div class="seq-split"><div class="seq-inset">
      ${select({ label: 'Template', choices: [], change: update, more: { id: 'testTemplate' } })}
      ${select({ label: 'Company', choices: [noCompany], change: update, more: { id: 'testCompany' } })}
      ${line('First name', 'testFirst', 'Test')}${line('Last name', 'testLast', 'User')}${line('Email', 'testEmail', 'test@example.com')}${line('Website', 'testUrl', '')}
      ${runLine('test')}<div id="testNone"></div></div><div id="testPreview" hidden><p id="testSubject" class="strong"></p><div id="testBody"></div></div></div>`.text;
  return loadTestFollowups();
}

export async function loadTestFollowups(): Promise<void> {
  const mode = new URLSearchParams(on._zvModeQ(true)).get('mode') ?? '';
  const [library, accounts] = await Promise.all([ask(followupTemplates, {}), ask(companyList, { mode, first: mostCompanies })]);
  signature = await on._mailSignatureHtml();
  templates = library.ok ? library.followups : [];
  const first = { value: '', label: library.ok ? '— select template —' : 'Error loading templates' };
  rewriteInto(
    'testTemplate',
    options([first, ...templates.map(({ id, name }) => ({ value: id, label: name || id }))], typed('testTemplate')),
  );
  const none = empty({
    text: 'There is no email template to test yet.',
    action: button({ label: 'New template', small: true, press: call('newFollowupTemplate') }),
  });
  rewriteInto('testNone', html`${library.ok && !templates.length && none}`);
  if ('companies' in accounts) companies = accounts.companies;
  const named = companies
    .map(({ id, name, url }) => ({ value: id, label: name || url || id }))
    .toSorted((a, b) => a.label.localeCompare(b.label));
  const isCut = companies.length === mostCompanies;
  const rest = isCut && html`<option disabled>— these are the first ${counted(mostCompanies, 'company', 'companies')} —</option>`;
  rewriteInto('testCompany', html`${options([noCompany, ...named], typed('testCompany'))}${rest}`);
  updateTest();
}

const previewing = typedSearch(
  150,
  async (body) => {
    const { FirstName, LastName, Email, Company, Url, companyId } = testValues();
    const answer = await ask(renderPreview, { body, companyId, fallbackVars: { FirstName, LastName, Email, Company, Url } });
    return answer.ok ? answer.rendered : _testSubstitute(body);
  },
  (rendered) => rewriteInto('testBody', rendered.trim() ? mailFrame(rendered) : html`<i class="muted">No body in template</i>`),
);

export function updateTest(): void {
  const template = chosen();
  enable('testRunBtn', Boolean(template));
  show('testPreview', Boolean(template));
  if (!template) return previewing.cancel();
  rewriteInto('testSubject', html`Subject: ${_testSubstitute(template.subject || '(no subject)', 'subject')}`);
  previewing.search(template.body ?? '');
}

/** Opens the file in the user's mail program: its folder is not one that they would find. */
const fileLink = (path: string): Html =>
  html`<button type="button" class="link num" title="Open it in your mail program" onclick="${call('openEmlInMail', path)}">${path}</button>`;

export async function runTest(): Promise<void> {
  const template = chosen();
  if (!template) return;
  enable('testRunBtn', false);
  sayRun('test', 'running', 'Generating...');
  const answer = await ask(testFollowUp, { followupId: template.id, vars: testValues() });
  if (answer.ok) sayRun('test', 'done', html`✓ Wrote ${fileLink(`out/${answer.file}`)}`);
  else sayRun('test', 'error', answer.error);
  enable('testRunBtn', true);
}
