import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { SharedNode } from '#team/sharing/shared/room-view.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';

const partner = { name: 'Noor Haddad', email: 'noor@coldline.example', company: 'Coldline Installers' };

const item = (id: string, entityType: string, payload: { [field: string]: unknown }): SharedNode => ({
  id,
  share: 'shared',
  entityType,
  payload,
});
const entry = (table: string, record: AnyRecord): Entry => ({ table: tableName(table), record });

/** Two accounts that were shared with an installer, and an account and a person that came from there. */
export function* makeShares(clients: Client[], calendar: Calendar): Generator<Entry> {
  for (const { at, company } of clients.slice(4, 6)) {
    const { id, companyName: title, companyUrl } = company;
    const collaborators = [{ ...partner, status: at % 2 ? 'pending' : 'accepted' }];
    const nodes = [item('root', 'company', { companyName: title, companyUrl })];
    yield entry('shared_room', {
      id: `room_sample_${at}`,
      title,
      rootType: 'company',
      rootOriginId: id,
      collaborators,
      nodes,
      createdAt: calendar.past(-9, 10, 0),
    });
  }
  const from = { ownerName: partner.name, ownerEmail: partner.email, createdAt: calendar.past(-1, 14, 0) };
  const [title, message] = ['Tessaly Creamery', 'They are fitting out two cold rooms in May.'];
  const nodes = [
    item('root', 'company', { companyName: title, companyUrl: 'https://tessaly.example', companyCity: 'Madison' }),
    item('person', 'contact', { firstName: 'Ruth', lastName: 'Okafor', jobTitle: 'Plant manager', email: 'ruth@tessaly.example' }),
    item('note', 'note', { text: message, author: partner.name, createdAt: from.createdAt }),
  ];
  yield entry('shared_room', { id: 'room_sample_in', title, rootType: 'company', ownerCompany: partner.company, message, nodes, ...from });
  const account = { entityType: 'shared_room', entityId: 'room_sample_in', entityLabel: title };
  yield entry('shared_update', { id: 'su_sample', actionType: 'account_shared', ...account, details: { message }, read: true, ...from });
  const payload = { firstName: 'Emil', lastName: 'Varga', email: 'emil@tessaly.example' };
  const sender = { fromName: partner.name, fromEmail: partner.email, createdAt: from.createdAt };
  yield entry('shared_with_me', { id: 'Share-sample', entityType: 'contact', entityId: '', entityLabel: 'Emil Varga', payload, ...sender });
}
