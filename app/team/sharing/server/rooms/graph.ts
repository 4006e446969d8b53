// What a shared account is made of, and whom it goes to.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { isTableName, newId, type AnyRecord } from '#core/shared/records.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { recordSync } from '#team/sync/server/door.ts';
import { _shareProjectPayload } from '../../shared/payload.ts';
import type { Collaborator, SharedNode } from '../../shared/room-view.ts';
import type { ShareRequest } from '../../shared/share-routes.ts';
import { plainAddress } from '../../shared/transport.ts';
import { _shareableTypes, accountNameOf } from '../received/adopt.ts';
import { myAddress, nowText } from './delivery.ts';

export function _senderIdentity(config: Config): Record<'company' | 'url' | 'description' | 'email' | 'name' | 'installId', string> {
  return {
    company: firstText(config, 'orgName', 'companyName', 'userCompany'),
    url: firstText(config, 'companyUrl'),
    description: firstText(config, 'companyDescription'),
    email: firstText(config, 'userEmail', 'ownerEmail', 'fromEmail'),
    name: firstText(config, 'userName', 'callerName'),
    installId: firstText(config, 'installId'),
  };
}

export const organizationId = 'org_main';

export function labelOf(type: string, record: Fields): string {
  const label =
    firstText(record, 'label') || displayName(type, record) || firstText(record, 'subject', 'filename', 'text', 'content', 'description');
  return label.slice(0, 100) || `Untitled ${type}`;
}

export function newNode(app: App, share: NonNullable<SharedNode['share']>, entityType: string, record: Fields): SharedNode {
  return {
    id: newId('snode_', 8),
    sharedId: newId('shr_', 8),
    share,
    entityType,
    label: labelOf(entityType, record),
    payload: {
      ..._shareProjectPayload(entityType, app.use(recordSync).forOthers(entityType, record)),
      ...accountNameOf(app, entityType, record),
    },
    originRef: { installId: app.loadConfig().installId ?? '', type: entityType, id: firstText(record, 'id') },
    sharedBy: myAddress(app),
    sharedAt: nowText(app),
  };
}

/** What a prospect's portal shows: the user's own organization, as it describes itself. */
function ownOrganization(app: App): AnyRecord {
  const { company, url, description } = _senderIdentity(app.loadConfig());
  const { name = '', productInfo = '' } = app.store.get('org', organizationId) ?? {};
  if (!name && !company) throw new Refusal('Your organization has no name yet. Give it one on the Organization page.');
  return { id: organizationId, name: name || company, url, description, productInfo };
}

export function rootRecord(app: App, type: string, id: string): AnyRecord {
  if (type === 'org') return ownOrganization(app);
  if (!isTableName(type) || !_shareableTypes(app).includes(type)) throw new Refusal('Records of that kind can’t be shared.');
  const record = app.store.get(type, id);
  if (!record) throw new Refusal(id ? 'That record is not on file any more.' : 'Pick the account to share.');
  return record;
}

export function asCollaborator({ store }: App, contactId: string): Collaborator | undefined {
  const contact = store.get('contact', contactId);
  if (!contact) return undefined;
  const company = firstText(store.get('company', contact.companyId ?? '') ?? {}, 'companyName', 'name') || firstText(contact, 'company');
  return { contactId, email: plainAddress(contact.email), name: displayName('contact', contact), company };
}

/** Why somebody can't be given a share; empty when they can. */
export function whyUnreachable(app: App, { email, name }: Collaborator): string {
  const address = plainAddress(email);
  if (!isFullAddress(address)) return `${name || address || 'That person'} has no email address to share with.`;
  return address === myAddress(app) ? `${address} is your own address.` : '';
}

function recipientsOf(app: App, { recipientContactIds, recipientMeta, partnerRef }: ShareRequest): Collaborator[] {
  const named = [
    ...recipientMeta,
    ...recipientContactIds.flatMap((id) => (recipientMeta.some((meta) => meta.id === id) ? [] : [{ id, email: '', name: '' }])),
  ];
  return named.map(({ id, email, name }) => {
    const chosen = asCollaborator(app, id);
    const address = plainAddress(email || chosen?.email || /^invite:(.*)/.exec(id)?.[1]);
    // Whoever is invited by their address may be on file, too.
    const known = chosen ?? asCollaborator(app, app.use(notes).getContactIdByEmail(address) ?? '');
    return { ...known, name: known?.name || name, email: address, ...(partnerRef && { partnerRef }) };
  });
}

export interface ShareGraph {
  /** The root comes first. */
  nodes: [SharedNode, ...SharedNode[]];
  recipients: Collaborator[];
  /** Why some of those who were chosen can't get it. */
  unreachable: string[];
  warnings: string[];
}

export async function buildShareGraph(app: App, request: ShareRequest): Promise<ShareGraph> {
  const { store } = app;
  const { rootType, rootId } = request;
  const record = rootRecord(app, rootType, rootId);
  const root = newNode(app, 'shared', rootType, record);
  const nodes: ShareGraph['nodes'] = [root];
  const contexts = new Map<string, SharedNode>();
  const under = (type: string, child: object): void =>
    void nodes.push({
      ...newNode(app, 'shared', type, { ...child }),
      parentSharedId: root.sharedId,
      ...(type === 'document' && { kind: 'documents', hasFile: true }),
    });

  function _ctxNode(type: string, related: object | null, label: string): string | undefined {
    const fields: Fields = related ? { ...related } : { name: label };
    const key = `${type}:${firstText(fields, 'id') || label}`;
    if (!contexts.has(key)) {
      contexts.set(key, { ...newNode(app, 'context', type, fields), ...(label && { label }) });
      nodes.push(contexts.get(key)!);
    }
    return contexts.get(key)?.sharedId;
  }

  const [account, accountName] = [store.get('company', firstText(record, 'companyId')), firstText(record, 'company')];
  if (rootType !== 'company' && (account || accountName)) root.parentSharedId = _ctxNode('company', account, account ? '' : accountName);
  const parent = store.get('company', firstText(record, 'parentCompanyId'));
  if (parent) root.parentSharedId = _ctxNode('company', parent, '');

  for (const contact of store.findLeanIds('contact', request.includeContactIds)) if (contact.id !== rootId) under('contact', contact);
  for (const along of app.gather('sharedAlong')) for (const { type, record: part } of await along(rootType, record, app)) under(type, part);
  const members = /list/i.test(rootType) ? store.getLinked(rootId) : [];
  for (const type of ['company', 'contact'] as const) for (const member of store.findLeanIds(type, members)) under(type, member);

  const me = _senderIdentity(app.loadConfig());
  if (me.company) nodes.push(newNode(app, 'provisioned', 'company', { name: me.company, url: me.url, description: me.description }));
  const [firstName = '', ...rest] = me.name.split(/\s+/);
  if (me.email)
    nodes.push(newNode(app, 'provisioned', 'contact', { firstName, lastName: rest.join(' '), email: me.email, company: me.company }));

  const asked = recipientsOf(app, request);
  const recipients = asked.filter((person) => !whyUnreachable(app, person));
  const unreachable = asked.flatMap((person) => whyUnreachable(app, person) || []);
  const warnings = [
    ...unreachable,
    !asked.length && 'No recipient is chosen yet.',
    !me.company && 'Your organization has no name in Settings, so it is not set up on their side.',
  ];
  return { nodes, recipients, unreachable, warnings: warnings.flatMap((warning) => warning || []) };
}
