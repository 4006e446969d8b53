import { ask } from '#core/page/ask.ts';
import { call, element, on, value as inputValue } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, type Choice, field, openDialog, select } from '#core/page/kit.ts';
import { type AnyRecord, isTableName, tableName } from '#core/shared/records.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { refSearch } from '#book/records/shared/ref-routes.ts';
import { linkRecords, recordList } from '#book/records/shared/record-routes.ts';
import { createDeal } from '../../shared/deal-routes.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { OPP_STAGES } from '../../shared/stages.ts';

interface Home {
  type: string;
  id: string;
  record: AnyRecord;
}

/** A deal that is begun in the list belongs to nothing yet. */
const nowhere: Home = { type: '', id: '', record: { id: '' } };

/** The account, partner and person that a deal of this record belongs to. */
function belongsTo({ type, id, record }: Home): Partial<Opportunity> {
  const name = firstText(record, 'companyName', 'name');
  if (type === 'company') return { companyId: id, company: name };
  if (type === 'partner') return { partnerId: id, partnerName: name };
  const companyId = firstText(record, 'companyId');
  const account = companyId ? { companyId, company: firstText(record, 'company') } : {};
  return type === 'contact' ? { ...account, contactId: id, contactName: name, contactEmail: firstText(record, 'email') } : account;
}

async function readChoices(companyId: string): Promise<{ people: Choice[]; products: string[] }> {
  const [people, products] = await Promise.all([
    companyId ? ask(companyContacts, { companyId }) : undefined,
    ask(recordList, { type: tableName('product') }),
  ]);
  return {
    people: people?.ok ? people.links.map(({ entityId, name }) => ({ value: entityId, label: name })) : [],
    products: 'records' in products ? products.records.flatMap((product) => firstText(product, 'name') || []) : [],
  };
}

function typed(dialog: ParentNode): Partial<Opportunity> | string {
  const value = (name: string): string => dialog.querySelector<HTMLInputElement>(`[name=${name}]`)?.value.trim() ?? '';
  const amount = readAmount(value('amount'));
  const termMonths = Number(value('termMonths'));
  if (!value('name')) return 'The opportunity needs a name.';
  if (value('amount') && amount === undefined) return 'The value is no amount of money.';
  const contact = dialog.querySelector<HTMLSelectElement>('[name=contactId]')?.selectedOptions[0];
  return {
    name: value('name'),
    stage: value('stage'),
    closeDate: value('closeDate'),
    product: value('product'),
    ...(amount !== undefined && { amount }),
    ...(termMonths > 0 && { termMonths }),
    ...(contact?.value && { contactId: contact.value, contactName: contact.text }),
  };
}

/** The account that was typed; one that is not on file, or that several could be, stays a name. */
async function accountNamed(name: string): Promise<Partial<Opportunity>> {
  if (!name) return {};
  const answer = await ask(refSearch, { types: 'company', q: name });
  const [account, ...others] = answer.ok ? answer.results.filter((hit) => hit.name.toLowerCase() === name.toLowerCase()) : [];
  return account && !others.length ? { companyId: account.id, company: account.name } : { company: name };
}

/** Gives the sentence that says why the deal could not be added; empty once it is. */
async function add(dialog: ParentNode, home: Home): Promise<string> {
  const deal = typed(dialog);
  if (typeof deal === 'string') return deal;
  const own = home.id ? belongsTo(home) : await accountNamed(dialog.querySelector<HTMLInputElement>('[name=company]')?.value.trim() ?? '');
  const answer = await ask(createDeal, { action: 'create', opp: { ...own, ...deal } });
  if (!answer.ok) return answer.error;
  if (!home.id) {
    void on._openEntityPage('opportunity', answer.id, answer.opp);
    return '';
  }
  const isNamed = [own.companyId, own.partnerId].includes(home.id);
  if (!isNamed && isTableName(home.type)) await ask(linkRecords, { type: home.type, action: 'link', fromId: home.id, toId: answer.id });
  on.showToast({ kind: 'success', title: `${deal.name} was added` });
  return '';
}

function accountField(): Html {
  const search = call('_ceFindRef', 'company', 'ref:company', inputValue);
  return html`${field({ label: 'Company', name: 'company', over: true, full: true, input: search, more: { list: 'cefl_company' } })}<datalist id="cefl_company"></datalist>`;
}

/** Asks for a new deal and puts it on the record; without one it asks for the account too, and opens the deal. */
export async function openAddDeal(type = '', id = ''): Promise<void> {
  const page = on._entityDetailState;
  const home = id ? { type, id, record: page?.id === id ? page.record : { id } } : nowhere;
  const own = belongsTo(home);
  const { people, products } = await readChoices(own.companyId ?? '');
  const day = localDay(new Date(Date.now() + 30 * 86_400_000));
  const dialog = openDialog({
    title: home.id ? 'Add an opportunity' : 'New opportunity',
    width: 480,
    body: html`<div class="form wide new-deal">
        ${field({ label: 'Name', name: 'name', over: true, more: { autofocus: true } })}
        ${!home.id && accountField()}
        ${field({ label: 'Value', name: 'amount', over: true, more: { inputmode: 'decimal', placeholder: '$' } })}
        ${field({ label: 'Closes on', name: 'closeDate', type: 'date', value: day, over: true })}
        ${select({ label: 'Stage', name: 'stage', over: true, choices: [...OPP_STAGES] })}
        ${field({ label: 'Products', name: 'product', over: true, more: { list: 'oppProducts' } })}
        ${people.length > 0 && select({ label: 'Contact', name: 'contactId', over: true, value: own.contactId, choices: [{ value: '', label: 'Nobody yet' }, ...people] })}
        ${field({ label: 'Contract in months', name: 'termMonths', type: 'number', over: true, more: { min: 0 } })}
      </div><datalist id="oppProducts">${products.map((product) => html`<option value="${product}"></option>`)}</datalist>
      <p class="why" id="oppWhy" role="alert"></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Add', kind: 'primary', more: { type: 'submit' } }),
    ],
  });
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    void add(dialog, home).then(async (why) => {
      const place = dialog.querySelector('#oppWhy');
      if (place) place.textContent = why;
      if (why) return;
      dialog.close();
      if (home.id) await on._entityDetailRefresh();
    });
  });
}
