import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { auditSaid, ToolRefusal, type AiTool, type ToolCall } from '#ai/tools/server/door.ts';
import { aText, inputOf, type ToolInput } from '#ai/tools/shared/tool.ts';
import { documentFiling, pdfPrinter } from '#book/documents/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { accountBrief, type Fact, type Milestone } from '#day/briefs/shared/account-brief.ts';

export const MIN_CHARS = 80;
export const MAX_CHARS = 60_000;

const sections = {
  whatTheyDo: 'What they do',
  priorities: 'Their priorities',
  tech: 'Tech',
  signals: 'Buying signals',
  risks: 'Risks',
} as const;
type Brief = { [List in keyof typeof sections | 'people']?: Fact[] } & { summary?: string; timeline?: Partial<Milestone>[] };

const sourceMarks = new RegExp(
  rawLines`
    (
      \s*\[(note|email|mail|clip|transcript|call|doc|document|file|zone|activity|deal|record|web|meeting|brief|crm|notes)
      [^\]]{0,40}\]
    )+\s*$
  `,
  'i',
);

function factText(fact: Fact): string {
  return (typeof fact === 'string' ? fact : firstText(fact, 'text', 'what', 'name')).replace(sourceMarks, '').trim();
}

function personText(person: Fact): string {
  return typeof person === 'string' ? person : firstText(person, 'name') + phrase(' — ', firstText(person, 'title'));
}

function section(label: string, items: string[], most = 12): string {
  const bullets = items.filter(Boolean).slice(0, most);
  return phrase(`\n## ${label}\n- `, bullets.join('\n- '), '\n');
}

/** The stored brief of an account, word for word, without the marks of where its facts came from. */
export function briefMarkdown(brief: Brief | null | undefined): string {
  const summary = brief?.summary?.trim() ?? '';
  if (!brief || (!summary && !brief.whatTheyDo?.length)) return '';
  const lists = Object.entries(sections).map(([key, label]) => section(label, (brief[key as keyof typeof sections] ?? []).map(factText)));
  const changes = (brief.timeline ?? [])
    .filter(({ what }) => what)
    .toSorted((a, b) => (b.date ?? '').localeCompare(a.date ?? ''))
    .map(({ date = '', what = '' }) => phrase('**', date.slice(0, 10), '** · ') + factText(what));
  return [`${summary}\n`, ...lists, section('People', (brief.people ?? []).map(personText)), section('What changed', changes, 10)]
    .join('')
    .trim();
}

export function slugOf(title: string): string {
  const stem = title.toLowerCase().replace(/[^\p{L}\p{M}\p{N}]+/gu, '-');
  return stem.replace(/^-|-$/g, '').slice(0, 60) || 'document';
}

const style = `body { margin: 0 24px; font: 13px/1.55 system-ui, sans-serif; color: #1c1c22 }
header, footer, .sub, th { color: #6b6b76 } header, footer { font-size: 11px }
header { padding-bottom: 8px; border-bottom: 2px solid #1c1c22 } footer { margin-top: 28px; padding-top: 8px; border-top: 1px solid #e6e6ea }
h1 { margin: 20px 0 0; font-size: 22px } h2 { margin: 20px 0 4px; font-size: 15px } h3 { font-size: 13px } h2, h3 { break-after: avoid }
.sub { margin-top: 2px } a { color: #2563eb; text-decoration: none; overflow-wrap: anywhere } code { padding: 1px 4px; background: #f1f1f4; border-radius: 3px }
body { overflow-wrap: break-word } pre { white-space: pre-wrap } tr { break-inside: avoid }
hr { border: 0; border-top: 1px solid #e6e6ea } table { width: 100%; border-collapse: collapse }
th, td { padding: 6px 12px 6px 0; border-bottom: 1px solid #e6e6ea; text-align: left; vertical-align: top }`;

/** The words of a title, whatever stands between them and in whatever order. */
const wordsOf = (title: string): string => (title.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).toSorted().join(' ');

/** Models tend to begin a text with its title, which stands above it already. */
function withoutTitle(markdown: string, title: string): string {
  const [line = '', heading = ''] = /^\s*#\s+(.+)\n/.exec(markdown) ?? [];
  return wordsOf(heading) === wordsOf(title) ? markdown.slice(line.length) : markdown;
}

export async function page(title: string, sub: string, markdown: string): Promise<string> {
  const { mdToHtml } = await import('#ai/models/shared/markdown.ts');
  return `<!doctype html>
<html><head><meta charset="utf-8"><title>${xmlText(title)}</title><style>${style}</style></head><body>
<header>zovira</header><h1>${xmlText(title)}</h1>${phrase('<p class="sub">', xmlText(sub), '</p>')}
${mdToHtml(withoutTitle(markdown, title))}<footer>Written by AI from what is on file in zovira.</footer></body></html>`;
}

async function briefOf(app: App, companyId: string): Promise<string> {
  const read = await app.api(accountBrief, { companyId });
  const markdown = briefMarkdown(read.ok ? read.brief : null);
  if (!markdown) throw new ToolRefusal('No document was written: that account has no brief. Read the account and write the text yourself.');
  return markdown;
}

async function run(input: ToolInput, { app, actions }: ToolCall): Promise<string> {
  const [title, briefId] = [firstText(input, 'title') || 'Document', firstText(input, 'brief_of_company_id')];
  const body = [firstText(input, 'markdown'), briefId && (await briefOf(app, briefId))].join('\n\n').trim();
  if (body.length < MIN_CHARS)
    throw new ToolRefusal('No document was written: the text is missing or too short. Give all of it as markdown.');
  if (body.length > MAX_CHARS)
    throw new ToolRefusal(`No document was written: the text has more than ${MAX_CHARS} characters. Shorten it.`);
  try {
    const pdf = await app.use(pdfPrinter).htmlToPdfBuffer(await page(title, firstText(input, 'subtitle'), body));
    const name = `${slugOf(title)}-${localDay(new Date(app.now()))}.pdf`;
    const filed = await app.use(documentFiling).fileInFolder('Reports', name, 'application/pdf', pdf);
    const { id: docId, entityId: folderId = '', filename } = filed;
    actions.push({ type: 'report_file', label: title, docId, folderId, filename, mimeType: 'application/pdf' });
  } catch (error) {
    throw new ToolRefusal(`No document was written: ${reasonOf(error)}`);
  }
  return auditSaid(app, 'document', `✓ Filed "${title}" as a PDF in Files, under Reports: ${counted(body.split(/\s+/).length, 'word')}.`);
}

export const writeDocument: AiTool = {
  name: 'write_document',
  description:
    'Files a text that you wrote, such as a summary of an account, as a PDF in Files, under Reports. Read the records first, then give the whole text. For a table over records use custom_report.',
  input_schema: inputOf(
    {
      title: aText('The document’s title.'),
      subtitle: aText('One line under it.'),
      markdown: aText('The whole text, in Markdown, without the title.'),
      brief_of_company_id: aText('Appends the stored brief of this company, word for word.'),
    },
    'title',
  ),
  run,
};
