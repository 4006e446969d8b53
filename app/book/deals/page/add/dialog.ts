import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, type Choice, field, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { isTableName, tableName } from '#core/shared/records.ts';
import { isInactive, noLongerThere } from '#book/contacts/shared/contact-status.ts';
import { companyContacts, type Member } from '#book/contacts/shared/people-routes.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { wholeAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { namesakes } from '#book/records/shared/namesakes.ts';
import { linkRecords, recordList } from '#book/records/shared/record-routes.ts';
import { whyUnread } from '#book/records/shared/typed-field.ts';
import { belongsTo, type Home } from '../../shared/belongs-to.ts';
import { createDeal } from '../../shared/deal-routes.ts';
import { fmtAmount } from '../../shared/money.ts';
import type { Opportunity } from '../../shared/opportunity.ts';
import { OPP_STAGES } from '../../shared/stages.ts';
import { accountPicker, beginFromPage, picked, pickedAccount, pickers } from './pickers.ts';

/** Two people of one name are told by their address or role. */
function choicesOf(people: readonly Member[]): Choice[] {
  const sameName = namesakes(people, ({ name }) => name);
  return people.map((person) => {
    const { entityId: value, name, record } = person;
    const who = sameName.has(person) && firstText({ ...record }, 'email', 'jobTitle');
    return { value, label: [name, who, isInactive(record) && noLongerThere].filter(Boolean).join(' · ') };
  });
}

async function readChoices(companyId: string): Promise<{ people: Choice[]; products: string[] }> {
  const [people, products] = await Promise.all([
    companyId ? ask(companyContacts, { companyId }) : undefined,
    ask(recordList, { type: tableName('product') }),
  ]);
  return {
    people: people?.ok ? choicesOf(people.links) : [],
    products: 'records' in products ? products.records.flatMap((product) => firstText(product, 'name') || []) : [],
  };
}

function typed(dialog: ParentNode): Partial<Opportunity> | string {
  const value = (name: string): string => dialog.querySelector<HTMLInputElement | HTMLSelectElement>(`[name=${name}]`)?.value.trim() ?? '';
  const amount = wholeAmount(value('amount'));
  const termMonths = Number(value('termMonths'));
  if (!value('name')) return 'The opportunity needs a name.';
  if (value('amount') && amount === undefined) return whyUnread('currency', value('amount'));
  return {
    name: value('name'),
    stage: value('stage'),
    closeDate: value('closeDate'),
    product: value('product'),
    notes: value('notes'),
    ...(amount !== undefined && { amount }),
    ...(termMonths > 0 && { termMonths }),
    ...(value('contactId') && { contactId: value('contactId') }),
  };
}

/** Gives the deal, or the sentence that says why it could not be added. */
async function add(dialog: ParentNode, home: Home): Promise<Opportunity | string> {
  const deal = typed(dialog);
  if (typeof deal === 'string') return deal;
  const own = belongsTo(home);
  const customer = home.type === 'partner' ? await pickedAccount() : {};
  if (typeof customer === 'string') return customer;
  const answer = await ask(createDeal, { action: 'create', opp: { ...own, ...customer, ...deal } });
  if (!answer.ok) return answer.error;
  const isNamed = [own.companyId, own.partnerId].includes(home.id);
  if (!isNamed && isTableName(home.type)) await ask(linkRecords, { type: home.type, action: 'link', fromId: home.id, toId: answer.id });
  if (home.type === 'contact')
    await on._logStatusEvent(`Opportunity created: ${deal.name}${deal.amount === undefined ? '' : ` (${fmtAmount(deal.amount)})`}`);
  on.showToast({ kind: 'success', title: `${deal.name} was added` });
  return answer.opp;
}

/** `who` stands after the name. */
function dealFields(who: Html | false, products: readonly string[]): Html {
  const day = localDay(new Date(inDays(30)));
  return html`${field({ label: 'Name', name: 'name', over: true, full: true, more: { id: 'newOppName', autofocus: true } })}${who}
    ${field({ label: 'Amount', name: 'amount', over: true, more: { id: 'newOppAmount', inputmode: 'decimal', placeholder: '$' } })}
    ${field({ label: 'Close date', name: 'closeDate', type: 'date', value: day, over: true, more: { id: 'newOppCloseDate' } })}
    ${select({ label: 'Stage', name: 'stage', over: true, choices: [...OPP_STAGES], more: { id: 'newOppStage' } })}
    ${field({ label: 'Products', name: 'product', over: true, more: { id: 'newOppProduct', list: 'oppProducts' } })}
    ${field({ label: 'Term in months', name: 'termMonths', type: 'number', over: true, more: { min: 0 } })}
    ${textArea({ label: 'Notes', name: 'notes', over: true, full: true, more: { id: 'newOppNotes', rows: 2 } })}
    <datalist id="oppProducts">${products.map((product) => html`<option value="${product}"></option>`)}</datalist>`;
}

/** Asks for a deal with its account and person, and opens it. */
export async function openNewDeal(): Promise<void> {
  const { products } = await readChoices('');
  on._newEntityOpen({
    kind: 'opportunity',
    subtitle: 'Add a deal with a company that is on file',
    fields: dealFields(pickers(), products),
    async save() {
      const deal = typed(document.getElementById('newEntityModal') ?? document);
      if (typeof deal === 'string') return deal;
      const links = await picked();
      if (typeof links === 'string') return links;
      const answer = await ask(createDeal, { action: 'create', opp: { ...deal, ...links } });
      return answer.ok ? () => on._openEntityPage('opportunity', answer.id) : answer;
    },
  });
  beginFromPage();
}

/** Asks for a new deal and puts it on the record. */
export async function openAddDeal(type: string, id: string): Promise<void> {
  const page = on._entityDetailState;
  const isInRoom = Boolean(page?.roomId) && page?.roomId === on._oppAddRoomCtx?.roomId;
  const home = { type, id, record: page?.id === id ? page.record : { id } };
  const own = belongsTo(home);
  const { people, products } = await readChoices(own.companyId ?? '');
  const choices = [{ value: '', label: 'Nobody yet' }, ...people];
  const person = people.length > 0 && select({ label: 'Contact', name: 'contactId', over: true, value: own.contactId, choices });
  // What a partner brings is mostly bought by somebody else.
  const who = type === 'partner' ? accountPicker() : person;
  const dialog = openDialog({
    title: 'Add an opportunity',
    width: 480,
    body: html`<div class="form wide new-deal">${dealFields(who, products)}</div><p class="late" id="oppWhy" role="alert"></p>`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Add', kind: 'primary', more: { type: 'submit' } }),
    ],
  });
  keepsTyped(dialog);
  let isAdding = false;
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    // A double click adds one deal, and says so once.
    if (isAdding) return;
    isAdding = true;
    void add(dialog, home).then(async (added) => {
      isAdding = typeof added !== 'string';
      const place = dialog.querySelector('#oppWhy');
      if (place) place.textContent = typeof added === 'string' ? added : '';
      if (typeof added === 'string') return;
      dialog.close();
      await on._entityDetailRefresh();
      // The deal is on the user's own record; the others see it once it is shared.
      const item = { kind: 'opportunities', entityType: 'opportunity', record: added, label: added.name ?? '' };
      if (isInRoom) await on._maybeShare({ accountId: id, rootType: type, ...item });
    });
  });
}
