import '#team/phone/shared/log.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';

/** Two notes taken on the road: one that found its account, and one that names people whom the book lacks. */
export function* makePhoneNotes([client]: Client[], calendar: Calendar): Generator<Entry> {
  if (!client) return;
  const { id, companyName: name = '' } = client.company;
  const captured = (at: string): object => ({
    source: 'mobile',
    origin: 'entity-note',
    date: at,
    capturedAt: at,
    appliedAt: at,
    createdAt: at,
  });
  const filed = { entityType: 'company', entityId: id, companyId: id, mobileParse: { company: { id, name } }, mobileTags: ['expansion'] };
  const text = `Walked the new hall at ${name}. They want two more cold rooms watched. #expansion`;
  yield { table: 'note', record: { id: 'note-phone-1', text, ...filed, ...captured(calendar.at(-3, 11, 20)) } };

  const [met, company, title, capturedAt] = ['Imke Sorel', 'Tidewater Oysters', 'plant manager', calendar.at(-1, 16, 5)];
  const mobileParse = { newPerson: { name: met, title, companyName: company }, newCompany: { name: company } };
  const unfiled = { text: `Met ${met}, ${title} at ${company}. They still log temperatures by hand.`, mobileUnfiled: true, mobileParse };
  yield { table: 'note', record: { id: 'note-phone-2', ...unfiled, ...captured(capturedAt) } };
  const city = client.company.companyCity ?? '';
  const conflicts = [{ field: 'companyCity', mine: city, theirs: 'Seattle', base: 'Tacoma' }];
  const edited = { entityType: 'company', entityId: id, conflicts, capturedAt, at: capturedAt, resolved: false };
  yield { table: 'mobile_conflict', record: { id: 'MCon-00000001', ...edited } };
  const record = { name: met, firstName: 'Imke', lastName: 'Sorel', jobTitle: title, companyId: '', company };
  const proposal = { kind: 'add_contact', tool: 'add_contact', status: 'proposed', entityType: '', entityId: '' } as const;
  const preview = `Add ${met} (${title}) — new account ${company}`;
  yield {
    table: 'mobile_action',
    record: {
      id: 'MAct-00000001',
      noteId: 'note-phone-2',
      ...proposal,
      args: { record, companyName: company },
      preview,
      capturedAt,
      createdAt: capturedAt,
    },
  };
}
