import type { TableName } from '#core/shared/records.ts';
import { route } from '#core/shared/route.ts';
import { aFlag, anObject, aText, inputOf, someTexts, type InputSchema, type ToolInput } from '#ai/tools/shared/tool.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { COMPETITOR_KNOWLEDGE, findDeals, linkDeals, researchCompetitor, saveProfile } from '#insight/competitors/shared/competitor.ts';
import type { Io } from './io.ts';
import { dotted, lines, objectOf, required, textOf, textsOf, type OutsideTool } from './tool.ts';

interface Which {
  type: TableName;
  id: string;
}
interface Row extends Which {
  name: string;
  website?: string;
  filled: number;
  of: number;
  dealsFaced?: number;
}
interface Web {
  can: boolean;
  why: string;
}
interface Sources {
  docs: { id: string; filename: string }[];
  yourFiles: { id: string; filename: string }[];
  notes: number;
  pages: { url: string; why: string }[];
}

const path = '/api/competitors/setup';
const overview = route<object, { competitors: Row[]; suggest: { name: string; from: string[] }[]; web: Web }>('GET', path);
const add = route<{ name: string; website: string }, Which & { name: string; existed: boolean }>('POST', `${path}/add`);
const sources = route<Which, Sources>('GET', `${path}/sources`);
const readPage = route<Which & { url: string }, { title: string; url: string; chars: number }>('POST', `${path}/url`);
const attach = route<Which & { docIds: string[] }, { attached: number }>('POST', `${path}/attach`);

const profileKeys = Object.keys(COMPETITOR_KNOWLEDGE);

async function competitorOf(io: Io, args: ToolInput): Promise<Row> {
  const wanted = required(args, 'competitor');
  const found = (await io.api(overview, {})).competitors.find(
    ({ id, name }) => id === wanted || name.toLowerCase() === wanted.toLowerCase(),
  );
  if (!found) throw new Error(`no competitor "${wanted}" is on file. Use competitor_overview, or competitor_add.`);
  return found;
}

/** How many of those that were named the app did not take. */
function leftOut(ids: readonly string[], taken: number): string {
  const left = new Set(ids).size - taken;
  return left > 0 ? ` Left out: ${left} of those you named. Check their ids, or call again with the rest.` : '';
}

interface AboutOne extends Pick<OutsideTool, 'name' | 'description' | 'presses'> {
  input?: InputSchema;
  run(which: Which, name: string, args: ToolInput, io: Io): Promise<string>;
}
/** A tool that works on one competitor, which the assistant names. */
function aboutOne({ input = inputOf(), presses, run, ...tool }: AboutOne): OutsideTool {
  return {
    ...tool,
    input_schema: inputOf(
      { competitor: aText('The competitor’s name or id.'), ...input.properties },
      'competitor',
      ...(input.required ?? []),
    ),
    presses: [overview, ...presses],
    async run(args, io) {
      const { type, id, name } = await competitorOf(io, args);
      return run({ type, id }, name, args, io);
    },
  };
}

export const TOOLS: OutsideTool[] = [
  {
    name: 'competitor_overview',
    description: 'The competitors on file with how full each profile is, and names worth adding.',
    input_schema: inputOf(),
    presses: [overview],
    async run(_, io) {
      const { competitors, suggest, web } = await io.api(overview, {});
      const line = ({ id, name, website, filled, of, dealsFaced }: Row): string =>
        `- [${id}] ${dotted(name, website, `${filled} of ${of} fields`, dealsFaced && `faced in ${dealsFaced} deal(s)`)}`;
      return lines(
        lines(competitors.map(line)) || 'No competitor is on file yet.',
        suggest.length && `Worth adding: ${suggest.map(({ name, from }) => `${name} (${from.join(', ')})`).join('; ')}.`,
        !web.can && web.why,
      );
    },
  },
  {
    name: 'competitor_add',
    description: 'Put a competitor on file. One that is there already is not added twice.',
    input_schema: inputOf({ name: aText('Its name.'), website: aText('Its website.') }, 'name'),
    presses: [add],
    async run(args, io) {
      const { id, name, existed } = await io.api(add, { name: required(args, 'name'), website: textOf(args['website']) });
      return `${name} [${id}] ${existed ? 'was on file already' : 'is on file now'}. competitor_sources shows what there is to read about it.`;
    },
  },
  aboutOne({
    name: 'competitor_sources',
    description:
      'What there is to read about a competitor: its documents, the user’s files that mention it, notes and pages of its website.',
    presses: [sources],
    async run(which, name, _, io) {
      const { docs, yourFiles, notes, pages } = await io.api(sources, which);
      const files = (found: Sources['docs']): string[] => found.map(({ id, filename }) => `- [${id}] ${filename}`);
      return lines(
        `${name}: ${docs.length} document(s), ${notes} note(s).`,
        files(docs),
        yourFiles.length && ['Other files that mention it (competitor_attach_files):', ...files(yourFiles)],
        pages.length && ['Pages worth reading (competitor_read_page):', ...pages.map(({ url, why }) => `- ${url} -- ${why}`)],
      );
    },
  }),
  aboutOne({
    name: 'competitor_read_page',
    description: 'Have zovira read one public web page and file it on a competitor.',
    input: inputOf({ url: aText('The page’s address.') }, 'url'),
    presses: [readPage],
    async run(which, name, args, io) {
      const { title, url, chars } = await io.api(readPage, { ...which, url: required(args, 'url') });
      return `Filed "${title || url}" (${chars} characters) on ${name}.`;
    },
  }),
  aboutOne({
    name: 'competitor_attach_files',
    description: 'Link documents that are in zovira already to a competitor.',
    input: inputOf({ document_ids: someTexts('From competitor_sources.') }, 'document_ids'),
    presses: [attach],
    async run(which, name, args, io) {
      const docIds = textsOf(args['document_ids']);
      const { attached } = await io.api(attach, { ...which, docIds });
      return `Attached ${attached} document(s) to ${name}.${leftOut(docIds, attached)}`;
    },
  }),
  aboutOne({
    name: 'competitor_link_deals',
    description: 'Without deal_ids, lists the deals that mention a competitor. With them, links those deals and recounts won and lost.',
    input: inputOf({ deal_ids: someTexts('The deals that the user confirmed.') }),
    presses: [findDeals, linkDeals],
    async run(which, name, args, io) {
      const oppIds = textsOf(args['deal_ids']);
      if (oppIds.length) {
        const { linked, counts } = await io.api(linkDeals, { ...which, oppIds });
        return `Linked ${linked} deal(s) to ${name}.${leftOut(oppIds, linked)}${counts ? ` Faced ${counts.faced}, won ${counts.won}, lost ${counts.lost}.` : ''}`;
      }
      const { candidates, alreadyLinked } = await io.api(findDeals, which);
      const head = `${candidates.length} deal(s) mention ${name} and are not linked; ${alreadyLinked} linked already.`;
      return lines(
        head,
        candidates.map((deal) => `- [${deal.id}] ${dotted(deal.name, deal.company, deal.stage)}`),
      );
    },
  }),
  aboutOne({
    name: 'competitor_research',
    description:
      'Have zovira’s own AI fill a competitor’s profile from its documents, notes and deals. To write it yourself, use competitor_update_profile.',
    input: inputOf({ web: aFlag('Read the web too.'), overwrite: aFlag('Rewrite fields that hold text.') }),
    presses: [researchCompetitor],
    async run(which, name, args, io) {
      const {
        filled,
        kept,
        sources: read,
        note,
      } = await io.api(researchCompetitor, { ...which, web: args['web'] === true, overwrite: args['overwrite'] === true });
      return lines(
        `${name}: read ${read} source(s); filled ${filled.join(', ') || 'nothing'}.`,
        kept.length && `Kept as they were: ${kept.join(', ')}.`,
        note,
      );
    },
  }),
  aboutOne({
    name: 'competitor_profile',
    description: 'A competitor’s profile, field by field, with what each empty field is for.',
    presses: [oneRecord],
    async run(which, name, _, io) {
      const { record } = await io.api(oneRecord, which);
      return lines(
        name,
        Object.entries(COMPETITOR_KNOWLEDGE).map(([key, about]) => `${key}: ${textOf(record[key]) || `(empty -- ${about})`}`),
      );
    },
  }),
  aboutOne({
    name: 'competitor_update_profile',
    description: 'Write fields of a competitor’s profile. Only the fields given change.',
    input: inputOf({ fields: anObject(`Texts by field: ${profileKeys.join(', ')}.`) }, 'fields'),
    presses: [saveProfile],
    async run(which, name, args, io) {
      const fields = Object.entries(objectOf(args['fields']));
      if (!fields.length || fields.some(([key]) => !profileKeys.includes(key)))
        throw new Error(`fields must be among ${profileKeys.join(', ')}`);
      await io.api(saveProfile, { ...which, fields: Object.fromEntries(fields.map(([key, value]) => [key, textsOf(value).join('\n')])) });
      return `Updated ${fields.map(([key]) => key).join(', ')} of ${name}.`;
    },
  }),
];
