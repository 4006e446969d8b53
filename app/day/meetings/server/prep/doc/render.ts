/** A prep document as text, as a page to read or print, and as the body of a mail. */
import { phrase } from '#core/shared/phrase.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { kindLabel } from '#book/memory/shared/memory.ts';
import { _cfDayOf, instantOf, localDayOf } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { linkedWords } from '#mail/composer/shared/text.ts';
import type { PrepDoc, PrepFacts, PrepView } from '../../../shared/prep-doc.ts';
import { mergePeople } from './body.ts';

const wholeDay = localFormat('en-US', { weekday: 'short', month: 'short', day: 'numeric' });
const dated = localFormat('en-US', { weekday: 'short', month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
const clock = localFormat('en-US', { hour: 'numeric', minute: '2-digit' });
const written = (format: ReturnType<typeof localFormat>, at: Date): string => format.format(at).replace(/\s/g, ' ');
const dateOf = (iso: string): Date | undefined => (Number.isNaN(instantOf(iso)) ? undefined : new Date(instantOf(iso)));
const isDay = (iso: string): boolean => _cfDayOf(iso) === iso;

export function titleOf({ company, owner, meeting }: Pick<PrepFacts, 'company' | 'owner' | 'meeting'>): string {
  const start = dateOf(meeting.startsAt);
  const about = company?.name || owner?.name || meeting.subject || 'the meeting';
  return `Meeting prep — ${about}${start ? ` · ${written(isDay(meeting.startsAt) ? wholeDay : dated, start)}` : ''}`;
}

export function whenText(startsAt: string, endsAt: string): string {
  const [start, end] = [dateOf(startsAt), dateOf(endsAt)];
  if (!start) return '';
  if (isDay(startsAt)) return written(wholeDay, start);
  const zone = new Intl.DateTimeFormat('en-US', { timeZoneName: 'short' });
  const name = zone.formatToParts(start).find(({ type }) => type === 'timeZoneName')?.value ?? '';
  const until = end && end > start ? ` – ${written(clock, end)}` : '';
  return `${written(dated, start)}${until}${/^(?:[A-Z]{2,5}$|GMT)/.test(name) ? ` ${name}` : ''}`;
}

interface Section {
  title: string;
  /** `plain` lines stand by themselves; the others are a list, numbered or not. */
  lines: { text: string; kind: 'plain' | 'item' | 'number' }[];
}
const line = (text: string, kind: Section['lines'][number]['kind'] = 'plain'): Section['lines'][number] => ({ text, kind });
const items = (texts: readonly string[]): Section['lines'] => texts.map((text) => line(text, 'item'));
const numbered = (texts: readonly string[]): Section['lines'] => texts.map((text) => line(text, 'number'));

function meetingLines({ facts, body }: PrepDoc): Section['lines'] {
  const { startsAt, endsAt, location, url, theirs } = facts.meeting;
  const people = theirs.map(({ name, email, partner }) => `${name || email}${phrase(' (', partner, ', partner)')}`);
  const partners = facts.partners.map(({ name, people: of }) => `${name}${phrase(': ', of.map((one) => one.name).join(', '))}`);
  return [
    line(body.summary),
    line(phrase('When: ', whenText(startsAt, endsAt))),
    line(phrase('Where: ', location)),
    line(/^https?:\/\/\S+$/i.test(url) ? `Join: ${url}` : ''),
    line(phrase('Their side: ', people.join(', '))),
    line(phrase('Partner: ', partners.join(' | '))),
  ];
}

function historyLines({ facts, body }: PrepDoc): Section['lines'] {
  const passages = [...facts.history.thisAccount, ...facts.history.similar];
  return items(
    body.history.map(({ point, source }) => {
      const from = passages[source - 1];
      const told = from && [localDayOf(from.date), kindLabel(from.kind)].filter(Boolean).join(', ');
      return `${point}${phrase(' (', told, ')')}`;
    }),
  );
}

/** What the document says, in the order of the page; sections with nothing to say are left out. */
function sectionsOf(document: PrepDoc): Section[] {
  const { facts, body } = document;
  const { company } = facts;
  const deals = facts.deals.map(({ name, stage, amount, closeDate }) =>
    [name, stage, amount ? fullMoney(amount) : '', phrase('closes ', nearDay(closeDate))].filter(Boolean).join(' · '),
  );
  const people = mergePeople(facts.people, body.people).map(({ name, role, angle }) =>
    [`${name}${phrase(' (', role, ')')}`.trim(), angle].filter(Boolean).join(': '),
  );
  const sections: Section[] = [
    { title: 'The meeting', lines: meetingLines(document) },
    { title: 'The deal', lines: [line(body.deal.status), ...items([...deals, ...body.deal.bullets])] },
    {
      title: 'The company',
      lines: [
        line(company?.name ?? ''),
        line(phrase('Industry: ', company?.industry)),
        line(phrase('Headquarters: ', company?.hq)),
        line(phrase('Size: ', company?.size)),
        ...items([...body.company.overview, ...body.company.context, ...body.company.news]),
      ],
    },
    { title: 'The people', lines: [line(facts.relationship), ...items(people)] },
    { title: 'What was said before', lines: historyLines(document) },
    { title: 'What speaks for us', lines: numbered(body.valueProps.map(({ title, why }) => `${title}${phrase(' — ', why)}`)) },
    { title: 'Questions to ask', lines: numbered(body.questions) },
    {
      title: 'Objections to expect',
      lines: items(body.objections.map(({ objection, answer }) => `"${objection}"${phrase(' Answer: ', answer)}`)),
    },
    { title: 'Outcome and next steps', lines: [line(body.outcome), ...items(body.nextSteps)] },
  ];
  return sections.map(({ title, lines }) => ({ title, lines: lines.filter(({ text }) => text) })).filter(({ lines }) => lines.length);
}

const signature = 'Prepared with zovira — Quorvel';

export function toText(document: PrepDoc): string {
  const { facts, body } = document;
  const told = sectionsOf(document).flatMap(({ title, lines }) => {
    let number = 0;
    const written = lines.map(({ text, kind }) => (kind === 'plain' ? text : kind === 'item' ? `- ${text}` : `${++number}. ${text}`));
    return ['', title.toUpperCase(), ...written];
  });
  const goal = body.goal ? ['', `Goal: ${body.goal}`] : [];
  return [titleOf(facts), facts.meeting.subject, ...goal, ...told, '', signature].join('\n');
}

/** Neighbouring lines of one kind are one list. */
function linesHtml(lines: Section['lines']): string {
  let html = '';
  let open = '';
  for (const { text, kind } of lines) {
    const list = { plain: '', item: 'ul', number: 'ol' }[kind];
    if (list !== open) html += (open && `</${open}>`) + (list && `<${list} style="margin:4px 0 10px;padding-left:22px">`);
    open = list;
    html += list ? `<li style="margin:0 0 4px">${linkedWords(text)}</li>` : `<p style="margin:0 0 6px">${linkedWords(text)}</p>`;
  }
  return html + (open && `</${open}>`);
}

/** For mail programs, which read only the styles that stand in the elements. */
export function mailBody(document: PrepDoc): string {
  const { goal } = document.body;
  const sections = sectionsOf(document).map(
    ({ title, lines }) => `<h2 style="font-size:15px;margin:18px 0 6px">${xmlText(title)}</h2>${linesHtml(lines)}`,
  );
  return `${goal && `<p style="margin:0 0 12px"><b>Goal:</b> ${xmlText(goal)}</p>`}${sections.join('')}`;
}

const styles = `
  body { margin: 0; background: #f4f4f6; color: #17171c; font: 14px/1.5 system-ui, sans-serif; }
  main { max-width: 760px; margin: 24px auto; padding: 32px 40px; background: #fff; border-top: 2px solid #17171c; }
  h1 { font-size: 22px; line-height: 1.3; margin: 0; }
  h1 + p { margin: 4px 0 20px; color: #5a5a66; }
  h2 { border-top: 1px solid #d8d8de; padding-top: 14px; }
  a { color: inherit; }
  footer { margin-top: 28px; color: #5a5a66; font-size: 12px; }
  @media (prefers-color-scheme: dark) {
    body { background: #0e0e12; color: #ececf1; }
    main { background: #17171c; border-color: #ececf1; }
    h2 { border-color: #34343d; }
    h1 + p, footer { color: #a5a5b2; }
  }
  @media print {
    body, main { background: #fff; color: #000; }
    main { margin: 0; padding: 0; max-width: none; }
    li, p { break-inside: avoid; }
  }`;

/** The whole page; `print` has the browser print it once it is there. */
export function pageHtml(document: PrepDoc, print = false): string {
  const { facts } = document;
  const title = xmlText(titleOf(facts));
  return `<!doctype html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title><style>${styles}</style></head>
<body${print ? ' onload="print()"' : ''}><main><h1>${title}</h1><p>${xmlText(facts.meeting.subject)}</p>${mailBody(document)}<footer>${signature}</footer></main></body></html>
`;
}

export function view(document: PrepDoc | null | undefined): PrepView | null {
  if (!document) return null;
  const { facts, at, via, aiError, docId, saveError = '' } = document;
  return {
    at,
    via,
    aiError,
    docId,
    saveError,
    title: titleOf(facts),
    subject: facts.meeting.subject,
    company: facts.company?.name ?? '',
    companyId: facts.company?.id ?? '',
    owner: facts.owner,
    html: pageHtml(document),
    body: mailBody(document),
    text: toText(document),
  };
}
