import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, type Choice, field, openDialog, select } from '#core/page/kit.ts';
import { type AnyRecord, isTableName, tableName } from '#core/shared/records.ts';
import { companyContacts } from '#contacts/shared/people-routes.ts';
import { readAmount } from '#records/shared/field-format.ts';
import { firstText } from '#records/shared/first-text.ts';
import { linkRecords, recordList, saveRecord } from '#records/shared/record-routes.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { OPP_STAGES } from '../../shared/stages.ts';

interface Home {
  type: string;
  id: string;
  record: AnyRecord;
}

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
  const [people, products] = await Promise.all([companyId ? ask(companyContacts, { companyId }) : undefined, ask(recordList, { type: tableName('product') })]);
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

/** Gives the sentence that says why the deal could not be added; empty once it is. */
async function add(dialog: ParentNode, home: Home): Promise<string> {
  const deal = typed(dialog);
  if (typeof deal === 'string') return deal;
  const own = belongsTo(home);
  const answer = await ask(saveRecord, { type: 'opportunity', record: { ...own, ...deal } });
  if (!answer.ok) return answer.error;
  const isNamed = [own.companyId, own.partnerId].includes(home.id);
  if (!isNamed && isTableName(home.type)) await ask(linkRecords, { type: home.type, action: 'link', fromId: home.id, toId: answer.id });
  on.showToast({ kind: 'success', title: `${deal.name} was added` });
  return '';
}

/** Asks for a new deal and puts it on the record. */
export async function openAddDeal(type: string, id: string): Promise<void> {
  const page = on._entityDetailState;
  const home = { type, id, record: page?.id === id ? page.record : { id } };
  const own = belongsTo(home);
  const { people, products } = await readChoices(own.companyId ?? '');
  const day = new Date(Date.now() + 30 * 86_400_000).toISOString().slice(0, 10);
  const dialog = openDialog({
    title: 'Add an opportunity',
    width: 480,
    body: html`<div class="form wide new-deal">
        ${field({ label: 'Name', name: 'name', over: true, more: { autofocus: true } })}
        ${field({ label: 'Value', name: 'amount', over: true, more: { inputmode: 'decimal', placeholder: '$' } })}
        ${field({ label: 'Closes on', name: 'closeDate', type: 'date', value: day, over: true })}
        ${select({ label: 'Stage', name: 'stage', over: true, choices: [...OPP_STAGES] })}
        ${field({ label: 'Products', name: 'product', over: true, more: { list: 'oppProducts' } })}
        ${people.length > 0 && select({ label: 'Contact', name: 'contactId', over: true, value: own.contactId, choices: [{ value: '', label: 'Nobody yet' }, ...people] })}
        ${field({ label: 'Contract in months', name: 'termMonths', type: 'number', over: true, more: { min: 0 } })}
      </div><datalist id="oppProducts">${products.map((product) => html`<option value="${product}"></option>`)}</datalist>
      <p class="why" id="oppWhy" role="alert"></p>`,
    actions: [button({ label: 'Cancel', press: call('_dialogClose', element) }), button({ label: 'Add', kind: 'primary', more: { type: 'submit' } })],
  });
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    void add(dialog, home).then(async (why) => {
      const place = dialog.querySelector('#oppWhy');
      if (place) place.textContent = why;
      if (why) return;
      dialog.close();
      await on._entityDetailRefresh();
    });
  });
}
