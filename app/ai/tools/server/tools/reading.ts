import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { isTableName, tableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { memorySearch } from '#book/memory/shared/memory.ts';
import { isFromOutside } from '#ai/mcp/server/door.ts';
import { recordContext } from '#ai/models/server/door.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { columns, customTypes } from '#book/records/server/door.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { fieldsOf, isProtected, SUPERSEDED } from '#book/records/shared/columns.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { pluralLabel } from '#book/records/shared/type-label.ts';
import { textSearch } from '#book/search/server/door.ts';
import { _mailHappened } from '#mail/mailbox/shared/message.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _lveVal } from '../../shared/query.ts';
import { aFlag, aNumber, aText, inputOf, someTexts } from '../../shared/tool.ts';
import { recordQueries, ToolRefusal, type AiTool } from '../door.ts';
import { derivationsOf, onEveryCompany, onEveryRecord } from '../queries/derived.ts';
import { isMailWord, mailAsked, mailFields } from '../queries/mail.ts';
import { choosing, select } from '../queries/select.ts';
import { shapeGroups, shapeList, shapeUnique } from '../queries/shape.ts';
import { aRecord, bookTypes, recordIn, textsOf, typeIn, typeNamed } from './arguments.ts';
import { scrubDenormalisedKeys } from './field-rules.ts';
import { scoreText, termsOf } from './search-documents.ts';

function wordsIn(input: object): string {
  const words = firstText(input, 'query', 'q');
  if (!words) throw new ToolRefusal('Say what to look for in query.');
  return words;
}

/** What is found by the words that it holds, and not by a name. */
const writings: { readonly [word: string]: readonly string[] } = { note: ['note'], activity: ['activity'], email: ['email', 'email_send'] };

/** Whom something written is about, by name and id. */
function aboutWhom({ store }: App, record: Fields): string {
  const type = firstText(record, 'contactId') ? 'contact' : firstText(record, 'entityType') || 'company';
  const id = firstText(record, 'contactId', 'entityId', 'companyId');
  const owner = isTableName(type) ? (store.get(type, id) ?? accountWith(store, id)?.record) : undefined;
  return phrase(`, on ${type} `, owner && displayName(type, owner), ` (id: ${id})`);
}

/** What belongs to the user's own life stays out, as in every other search of their work. */
async function searchWritings(app: App, q: string, tables: readonly string[]): Promise<string> {
  const [terms, lines] = [termsOf(q), [] as string[]];
  for (const table of tables.filter(isTableName)) {
    const found = (await app.use(textSearch).holding(table, terms, 60)).map((text) => {
      const [record = {}] = app.store.findLeanIds(table, [text.id]);
      return { ...text, record, kind: table, refId: text.id, companyId: firstText(record, 'companyId', 'entityId') };
    });
    for (const { id, title, body, record } of (await app.use(wall)._memWallHits(found, 'work')).slice(0, 20 / tables.length)) {
      const day = localDayOf(firstText(record, 'date', 'sentAt', 'createdAt'));
      const isUnsent = table === 'email_send' && !_mailHappened({ id, ...record });
      lines.push(
        `- ${title}${phrase(' (', day, ')')}${isUnsent ? ', which was not sent' : ''}${aboutWhom(app, record)}${phrase(': ', scoreText(body, terms)?.snippet)} (id: ${id})`,
      );
    }
  }
  if (!lines.length) return `Nothing written holds all of these words: ${terms.join(', ')}. Try fewer or other words.`;
  return [`${counted(lines.length, 'match', 'matches')} for "${q}", the newest first (a search shows 20 at most):`, ...lines].join('\n');
}

/** Records by their name, or by the phone number that they have. */
async function recordsFound(app: App, q: string, type: string): Promise<RecordHit[]> {
  const { results } = await askSelf(app, recordSearch, { q, type, mode: isFromOutside() ? 'work' : 'both' });
  return results.filter(({ otherSide }) => !otherSide);
}

const searchRecords: AiTool = {
  name: 'search_records',
  description:
    'Finds records by name, email address, phone number, company or website, and gives the ids that every other tool takes. With record_type note, activity or email it searches their text. To count, filter or list by a field, use query_records.',
  input_schema: inputOf(
    { query: aText('The words to look for.'), record_type: aText('Only this type, such as company, contact or opportunity.') },
    'query',
  ),
  async run(input, { app, actions }) {
    const [q, named] = [wordsIn(input), typeIn(input).toLowerCase()];
    const type =
      !named || named === 'all' || named === 'any' ? '' : named.startsWith('email') || isMailWord(named) ? 'email' : typeNamed(app, named);
    const tables = fieldsOf(writings, type);
    if (tables) return searchWritings(app, q, tables);
    const results = await recordsFound(app, q, type);
    if (!results.length) return `No ${type || 'record'} matches "${q}". Try fewer or other words.`;
    const records = results.map(({ id, entityType, name, sub, email, company }) => ({
      id,
      _type: entityType,
      name,
      detail: sub,
      email,
      company,
    }));
    actions.push({ type: 'search_results', query: q, records });
    const lines = records.map(
      ({ id, _type, name, detail, email = '' }) =>
        `- ${_type} ${name}${phrase(' · ', detail)}${phrase(' · ', !detail.includes(email) && email)} (id: ${id})`,
    );
    return [`${counted(records.length, 'match', 'matches')} for "${q}", the best first (a search shows 20 at most):`, ...lines].join('\n');
  },
};

const getRecordContext: AiTool = {
  name: 'get_record_context',
  description:
    'Reads one record with all that is known of it: fields, people, deals, mail, notes, tasks and documents. Call it before you write about a record.',
  input_schema: inputOf(aRecord, 'entity_type', 'entity_id'),
  async run(input, call) {
    const { type, record } = await recordIn(input, call);
    await scrubDenormalisedKeys(call.app, type, record);
    return `${type} id: ${record.id}\n${await call.app.use(recordContext)(type, record.id)}`;
  },
};

/** The records of one page, whole and with what is worked out for them. */
async function complete(app: App, type: TableName, page: readonly AnyRecord[]): Promise<AnyRecord[]> {
  const stored = new Map(
    app.store
      .findLeanIds(
        type,
        page.map(({ id }) => id),
      )
      .map((record) => [record.id, record]),
  );
  const records = page.map((row) => ({
    ...stored.get(row.id),
    ...onlyGiven(row),
    id: row.id,
  }));
  for (const { add } of derivationsOf(type, onEveryRecord)) await add(app, records);
  return records;
}

const queryRecords: AiTool = {
  name: 'query_records',
  description: `Filters, counts, groups, lists and sorts all records of one type, exactly. Use it for every "how many", "which" and "per" question. Take numbers from the answer and its GROUPS_JSON block, never from counting rows; page with offset until no next page is named. Companies also have ${onEveryCompany.join(', ')} (accountType is customer or prospect; the two flags are yes or no), and deals a status: open, closed won or closed lost. The type task is the activities without the meetings, the type meeting those alone, and the owner me is the user. The type email is the mail from the user's mailboxes: dir is in or out, mailClass names newsletters and automatic mail, and return_fields body gives its text.`,
  input_schema: inputOf(
    {
      entity_type: aRecord['entity_type'],
      ...choosing,
      group_by: aText('Counts the records for each value of this field.'),
      unique_field: aText('Lists the distinct values of this field.'),
      count_only: aFlag('Gives only the number of records.'),
      return_fields: someTexts('The fields of each row; with them a page holds up to 200 rows.'),
      limit: aNumber('Rows or groups on a page.'),
      offset: aNumber('Where the page begins.'),
    },
    'entity_type',
  ),
  async run(given, { app, actions }) {
    const isMail = isMailWord(typeIn(given));
    const [type, input] = isMail ? ([tableName('email'), { ...mailAsked, ...given }] as const) : [typeNamed(app, typeIn(given)), given];
    const [groupBy, unique, fields] = [firstText(input, 'group_by'), firstText(input, 'unique_field'), textsOf(input['return_fields'])];
    const { records, fieldOf, query, dateNote, unknown } = await select(app, type, input, [groupBy, unique], isMail ? [] : fields);
    const stored = new Map([groupBy, unique, ...fields].map((name) => [name, fieldOf(name)]));
    const read = (record: object, name: string): unknown => _lveVal(record, stored.get(name) ?? name);
    if (groupBy) return (await shapeGroups(records, groupBy, type, read, input)).result;
    if (unique) return (await shapeUnique(records, unique, type, read, input)).result;
    if (input['count_only'] === true)
      return `Count of ${type} records${phrase(' where ', [query, dateNote].filter(Boolean).join(', '))}: ${records.length}.${phrase(' ', unknown, '.')}`;

    const copies = [...(fieldsOf(SUPERSEDED, type) ?? []), 'customer', 'contactsCount'].filter((key) => key !== 'name');
    const isPrivate = (key: string): boolean =>
      key !== 'id' && (isProtected(key) || copies.includes(key) || /photo|logo|password/i.test(key));
    const shaped = await shapeList(records, type, read, {
      ...input,
      fields,
      isPrivate,
      dateNote: [dateNote, unknown].filter(Boolean).join('; '),
      query,
      ...((isMail || !fields.length) && { complete: (page) => complete(app, type, page) }),
    });
    // A mail has no page that a result could open.
    if (!isMail) actions.push(...shaped.actions);
    return shaped.result;
  },
};

const listEntityTypes: AiTool = {
  name: 'list_entity_types',
  description:
    'Lists the record types of this install, the user’s own and those of packs included. With entity_type it gives the fields of that type.',
  input_schema: inputOf({ entity_type: aText('The type whose fields are wanted.') }),
  async run(input, { app }) {
    if (!typeIn(input)) {
      const definitions = app.use(customTypes).all();
      const lines = bookTypes(app).map(
        (type) => `- ${type} (${pluralLabel(type, definitions.get(type))})${phrase(': ', definitions.get(type)?.fields?.join(', '))}`,
      );
      return [`${lines.length} record types:`, ...lines].join('\n');
    }
    if (isMailWord(typeIn(input)))
      return `The fields of email, to be read and not set: ${[...mailFields, 'company', 'contact'].join(', ')}.`;
    const type = typeNamed(app, typeIn(input));
    const found = new Map((await app.use(recordQueries)._queryDiscoverFields(type)).map(({ key, dataType }) => [key, dataType]));
    const worked = derivationsOf(type).flatMap(({ gives }) => gives);
    const stored = app
      .use(columns)
      .getEntityAvailableFields(type)
      .filter((key) => !worked.includes(key));
    const fields = stored.map((key) => key + phrase(' (', found.get(key) !== 'string' && found.get(key), ')'));
    return `The fields of ${type}: ${fields.join(', ')}.${phrase(' Worked out, to be read and filtered but not set: ', worked.join(', '), '.')}`;
  },
};

const searchMemory: AiTool = {
  name: 'search_memory',
  description:
    'Searches by meaning all that the book remembers: mail, notes, transcripts, documents and account intel. Use it for "what did they say about…".',
  input_schema: inputOf({ query: aText('The question or the subject.') }, 'query'),
  needs: memorySearch,
  async run(input, { app }) {
    const { hits, note } = await askSelf(app, memorySearch, { q: wordsIn(input), k: 10, mode: 'work' });
    const passages = hits.map(({ kind, date = '', company, companyId, title, text }, at) => {
      return `[${at + 1}] ${kind}${phrase(' · ', localDayOf(date))}${phrase(' · ', company)}${phrase(' (id: ', companyId, ')')}${phrase(' · ', title)}\n${text.slice(0, 1200)}`;
    });
    return hits.length
      ? [`${counted(hits.length, 'passage')}, the closest first:`, ...passages].join('\n\n')
      : note || 'Nothing is remembered about that.';
  },
};

export const readingTools: AiTool[] = [searchRecords, getRecordContext, queryRecords, listEntityTypes, searchMemory];
