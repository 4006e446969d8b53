/** Who a template is filled for, and with what. */
import type { App } from '#core/server/app.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { accountInsights } from '#ai/models/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { addressIndex, type Addresses } from '#book/search/server/door.ts';
import { markedSignature } from '#mail/mailbox/shared/signature.ts';
import { _buildEmailVarMap } from '../shared/merge-variables.ts';
import { accountValues, type Filled, type Filling } from './door.ts';

/** Every contact that has an address: the same person may be on file twice. */
export function contactsWith({ store }: App, names: Addresses, address = ''): Contact[] {
  return names.withAddress(address.trim()).flatMap(({ type, id }) => (type === 'contact' && store.get('contact', id)) || []);
}

export async function contactBy(app: App, id = '', address = ''): Promise<Contact | undefined> {
  return app.store.get('contact', id) ?? contactsWith(app, await app.use(addressIndex)(), address)[0];
}

/** Who a mail is filled for when it goes to an address: its contact, else its lead. */
export async function personAt(app: App, id = '', address = ''): Promise<Partial<Contact> | undefined> {
  const contact = await contactBy(app, id, address);
  const lead = contact ? undefined : (await app.use(addressIndex)()).withAddress(address.trim()).find(({ type }) => type === 'lead');
  return contact ?? app.store.get('lead', lead?.id ?? '') ?? undefined;
}

async function personValues(app: App, contactId: string, text: string): Promise<Pick<Filled, 'vars' | 'markup' | 'matchListingIds'>> {
  const named = (names: readonly string[]): boolean => new RegExp(`\\{\\{\\s*(?:${names.join('|')})\\s*\\}\\}`, 'i').test(text);
  const wanted = contactId ? app.gather('mailTokens').filter(({ names }) => named(names)) : [];
  const found = (await Promise.all(wanted.map((tokens) => tokens.valuesFor(contactId, app)))).filter((one) => one !== undefined);
  const vars = Object.assign({}, ...found.map(({ html }) => html)) as Filled['vars'];
  const homes = named(['homes']) ? found.flatMap((one) => one.homes) : [];
  return { vars, markup: Object.keys(vars), ...(homes.length && { matchListingIds: homes }) };
}

export async function valuesFor(app: App, filling: Filling): Promise<Filled> {
  const { contact = null, text, insights } = filling;
  const account = accountWith(app.store, filling.companyId || contact?.partnerId);
  const { type = 'company', id: accountId = filling.companyId, record: company } = account ?? {};
  const { audited = { type, id: accountId } } = filling;
  const config = app.loadConfig();
  const [aiInsights, more, persons] = await Promise.all([
    /ai_insights/i.test(text)
      ? app.use(accountInsights)._resolveEntityAiInsights(accountId, config, insights ?? {}, { noGenerate: !insights })
      : '',
    audited.id ? app.use(accountValues)(audited, contact?.id ?? '') : undefined,
    personValues(app, contact?.id ?? '', text),
  ]);
  const vars = _buildEmailVarMap({ ...more, contact, company, aiInsights, signature: markedSignature(config) });
  return {
    ...persons,
    vars: { ...vars, ...persons.vars },
    table: more?.psiTable ?? '',
  };
}
