// The panel below the charts of a category, and the text that an AI reads of it: exactly the rows on the manager's screen.
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { CallsPanel } from './calls.ts';

export interface PanelDeal {
  at: number;
  company: string;
  name: string;
  from?: string;
  stage: string;
  amount: number;
  rep: string;
  oppId?: string;
  companyId?: string;
}
export interface PipelinePanel {
  kind: 'pipeline';
  createdN: number;
  advancedN: number;
  stages: { stage: string; n: number; amount: number }[];
  created: PanelDeal[];
  advanced: PanelDeal[];
}
interface Counted {
  label: string;
  n: number;
}
export interface ContactsPanel {
  kind: 'contacts';
  total: number;
  withTitle: number;
  withEmail: number;
  accounts: Counted[];
  rows: { at: number; name: string; jobTitle: string; company: string; source: string; rep: string }[];
}
export interface LeadsPanel {
  kind: 'leads';
  total: number;
  sources: Counted[];
  rows: { at: number; name: string; company: string; source: string; rep: string }[];
}
export interface NotesPanel {
  kind: 'notes';
  total: number;
  evaluated: number;
  rows: { at: number; title: string; text: string; company: string; rep: string }[];
}
export interface SequencingPanel {
  kind: 'sequencing';
  total: number;
  /** By sequence; mail that was written by hand stands under an empty name. */
  sequences: { name: string; sent: number; steps: number; reps: string[] }[];
}
export type Panel = CallsPanel | PipelinePanel | ContactsPanel | LeadsPanel | NotesPanel | SequencingPanel;

export interface Reader {
  who?: string;
  window: string;
}

const day = (at: number): string => (at ? localDay(new Date(at)) : '');
const lines = (...given: (string | false | undefined)[]): string => given.filter(Boolean).join('\n');
const money = (amount: number): string => (amount ? `$${Math.round(amount).toLocaleString('en-US')}` : '');
const counts = (title: string, given: readonly Counted[]): string | false =>
  given.length > 0 && `${title}: ${given.map(({ label, n }) => `${label} ${n}`).join('; ')}`;

/** The calls as an AI reads them. */
export function corpus(calls: CallsPanel, { who, window }: Reader): string {
  const what = (calls.what || 'calls and meetings').toUpperCase();
  if (!calls.rows.length) return `${what} — none in this window for ${who ?? 'the team'}.`;
  const { total, calls: called, meetings, withSummary, keyAccounts, rows } = calls;
  const head = `${what} — THE ROWS ON THE MANAGER’S SCREEN (${who ?? 'whole team'}, ${window}): ${total} in all (${called} calls, ${meetings} meetings), ${withSummary} with a recap.`;
  const account = ({ company, n, lastAt, pricing }: CallsPanel['keyAccounts'][number]): string =>
    `${company} (${n}, last ${day(lastAt)}${pricing ? ', pricing open' : ''})`;
  const call = (each: CallsPanel['rows'][number]): string =>
    lines(
      `- ${day(each.at)} ${each.type.toUpperCase()} | account: ${each.company || 'NOT LINKED TO AN ACCOUNT'} | ${each.title}${each.rep && ` | rep: ${each.rep}`}`,
      `  recap: ${each.summary.slice(0, 700) || '(none recorded)'}`,
      each.nextSteps.length > 0 && `  next steps: ${each.nextSteps.join(' ; ')}`,
      each.customerActions.length > 0 && `  customer owes: ${each.customerActions.join(' ; ')}`,
      each.objections.length > 0 && `  objections: ${each.objections.join(' ; ')}`,
      each.openPricing && `  open pricing: ${each.openPricing}`,
    );
  return lines(
    head,
    keyAccounts.length > 0 && `ACCOUNTS BY NUMBER OF CONVERSATIONS: ${keyAccounts.map(account).join('; ')}`,
    ...rows.map(call),
  );
}

const longestSequencing = 6000;

/** The text of a panel of any kind. */
export function panelCorpus(panel: Panel | undefined, reader: Reader): string {
  const head = (title: string): string => `${title} — THE ROWS ON THE MANAGER’S SCREEN (${reader.who ?? 'whole team'}, ${reader.window}): `;
  switch (panel?.kind) {
    case 'calls':
      return corpus(panel, reader);
    case 'pipeline': {
      const deal = ({ at, company, name, from, stage, amount, rep }: PanelDeal): string =>
        `- ${day(at)} ${company || 'no account'} | ${name} | ${from ? `${from} → ` : ''}${stage}${amount ? ` | ${money(amount)}` : ''}${rep && ` | rep: ${rep}`}`;
      const stage = ({ stage: called, n, amount }: PipelinePanel['stages'][number]): string =>
        `${called} ${n}${amount ? ` (${money(amount)})` : ''}`;
      const part = (title: string, deals: readonly PanelDeal[]): string | false => deals.length > 0 && lines(title, ...deals.map(deal));
      return lines(
        `${head('PIPELINE MOVEMENT')}${panel.createdN} deals created, ${panel.advancedN} stage advances.`,
        panel.stages.length > 0 && `BY STAGE: ${panel.stages.map(stage).join('; ')}`,
        part('NEW DEALS:', panel.created),
        part('ADVANCES:', panel.advanced),
      );
    }
    case 'contacts':
      return lines(
        `${head('NEW CONTACTS')}${panel.total} added, ${panel.withTitle} with a title, ${panel.withEmail} with an email.`,
        counts('WHERE THEY LANDED', panel.accounts),
        ...panel.rows.map(({ at, name, jobTitle, company, source }) => {
          return `- ${day(at)} ${name || '(no name)'}${jobTitle && `, ${jobTitle}`} | ${company || 'no account'}${source && ` | source: ${source}`}`;
        }),
      );
    case 'leads':
      return lines(
        `${head('LEADS CONVERTED')}${panel.total}.`,
        counts('SOURCES', panel.sources),
        ...panel.rows.map(({ at, name, company, source }) => {
          return `- ${day(at)} ${name || '(no name)'}${company && ` | ${company}`}${source && ` | ${source}`}`;
        }),
      );
    case 'notes':
      return lines(
        `${head('NOTES LOGGED')}${panel.total}, ${panel.evaluated} AI-evaluated.`,
        ...panel.rows.map(({ at, title, text }) => `- ${day(at)} ${title && `${title}: `}${text.slice(0, 200)}`),
      );
    case 'sequencing':
      return `EMAIL SEQUENCING\n${JSON.stringify(panel).slice(0, longestSequencing)}`;
    default:
      return '';
  }
}
