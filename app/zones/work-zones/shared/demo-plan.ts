/** The plan for showing the product to an account: what it is written from, and how it is cut for the page. */
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { AccountBrief, Fact } from '#day/briefs/shared/account-brief.ts';
import { firstOf } from '#zones/hub/shared/cut.ts';
import type { AccountCall } from '#zones/hub/shared/material.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { inLine } from './sections/lines.ts';
import { factLine } from './sections/team-blocks.ts';

export const MAX_BODY = 12_000;
export const CALL_CHARS = 9000;
export const CTX_CHARS = 30_000;
const mostGathered = 10;
const mostDone = 40;

export interface Material {
  company: object | null;
  about: string;
  brief: Partial<AccountBrief> | null;
  calls: readonly Partial<AccountCall>[];
}

/** Everything that a model gets to read. `material` tells whether there is enough to write from. */
export function context({ company, about, brief, calls }: Material): { text: string; calls: number; material: boolean } {
  const list = (title: string, facts: Fact[] | undefined, most: number): string[] => {
    const lines = firstOf(facts, most)
      .map((fact) => inLine(factLine(fact), 300))
      .filter(Boolean);
    return lines.length ? [`${title}:`, ...lines.map((line) => `- ${line}`), ''] : [];
  };
  const told = calls
    .filter(({ summary, transcript, text }) => summary || transcript || text)
    .toSorted((a, b) => (b.at ?? '').localeCompare(a.at ?? ''))
    .slice(0, 3);
  const callLines = told.flatMap(({ subject, at, summary, transcript, text }, index) => {
    const words = (transcript || text || '').slice(0, CALL_CHARS);
    return [
      `CALL ${index + 1}: ${inLine(subject, 160)}${at ? ` (${localDayOf(at)})` : ''}`,
      ...(summary ? ['Summary:', summary.slice(0, 4000)] : []),
      ...(words.trim() ? ['Transcript:', words] : []),
      '',
    ];
  });
  const lines = [
    `ACCOUNT: ${inLine(displayName('company', company ?? {}), 160)}`,
    '',
    ...(about ? ['ABOUT THE COMPANY:', about.slice(0, 900), ''] : []),
    ...(brief?.summary ? ['WHERE THINGS STAND:', brief.summary.slice(0, 900), ''] : []),
    ...list('WHAT THEY DO', brief?.whatTheyDo, 10),
    ...list('WHAT MATTERS TO THEM', brief?.priorities, 10),
    ...list('WHAT THEY RUN', brief?.tech, 8),
    ...list('RISKS', brief?.risks, 6),
    ...callLines,
  ];
  return {
    text: lines.join('\n').slice(0, CTX_CHARS),
    calls: told.length,
    material: told.length > 0 || Boolean(brief?.priorities?.length),
  };
}

const parts = /^ *(?:#{1,6} *)?(?:\d[.)] *)?\**(their business|open with|show|ask|close with)\**:?\** *$/gim;

/** The plan from its first heading on, however the model marked its headings. */
export function headed(text: string): string {
  const plan = text.replace(/^ *```.*$/gm, '').replace(parts, '### $1');
  return plan.slice(Math.max(0, plan.search(/^###/m)));
}

const aboutBusiness = /^(?:their business|about (?:(?:the|their) )?(?:company|business))\b/i;

/** The lines about the account's business stand apart from the plan. */
export function split(written: string): { business: string[]; plan: string } {
  const [business, plan]: [string[], string[]] = [[], []];
  let isBusiness = false;
  for (const line of written.split('\n')) {
    const heading = /^### (.*)/.exec(line)?.[1];
    if (heading !== undefined) {
      isBusiness = aboutBusiness.test(heading.trim());
      if (isBusiness) continue;
    }
    (isBusiness ? business : plan).push(line);
  }
  return {
    business: business
      .map((line) => line.replace(/^\s*- /, '').trim())
      .filter(Boolean)
      .slice(0, 6),
    plan: plan
      .join('\n')
      .replace(/\n{3,}/g, '\n\n')
      .trim(),
  };
}

export function cleanPlan(text: string): string {
  return text
    .replace(/[\r\0]/g, '')
    .trim()
    .slice(0, MAX_BODY);
}

/** An edit that a reader's page sends in several forms, while its parts come in. */
export interface GatheredEdit {
  cid: string;
  n: number;
  parts: { [index: string]: string };
  by: string;
  at: string;
}
declare module '#zones/hub/shared/work-zone.ts' {
  interface WorkZone {
    /** Edits of demo plans by their key, and the keys of those that were taken. */
    planParts?: { [key: string]: GatheredEdit };
    planDone?: string[];
  }
}
export interface PlanEdit {
  cid: string;
  text: string;
  by: string;
  at: string;
}
interface PlanForm {
  fields: Readonly<Record<string, string>>;
  by?: string;
  email?: string;
  at?: string;
}

function decoded(base64: string): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0)));
  } catch {
    return '';
  }
}

/** The edits that these forms complete; what is still gathered, and what is done, is noted on the record that is passed. */
export function takePageEdits(
  zone: Pick<WorkZone, 'planParts' | 'planDone'>,
  forms: readonly PlanForm[],
  now: number = Date.now(),
): PlanEdit[] {
  const gathered = new Map(Object.entries(zone.planParts ?? {}));
  const done = [...(zone.planDone ?? [])];
  const edits: PlanEdit[] = [];
  for (const { fields, by = '', email = '', at } of forms) {
    const [key, cid] = [(fields['key'] ?? '').slice(0, 64), (fields['accountId'] ?? '').slice(0, 48)];
    const [, index, count] = /^(\d{1,2})\/(\d{1,2})$/.exec(fields['part'] ?? '') ?? [];
    const [i, n] = [Number(index), Number(count)];
    if (!key || !cid || done.includes(key) || !(n >= 1 && n <= 6 && i < n)) continue;
    const edit = gathered.get(key) ?? { cid, n, parts: {}, by: (by || email).slice(0, 90), at: at || new Date(now).toISOString() };
    edit.parts = { ...edit.parts, [i]: Array.from({ length: 9 }, (_, piece) => fields[`c${piece}`] ?? '').join('') };
    gathered.set(key, edit);
    if (Object.keys(edit.parts).length < edit.n) continue;
    gathered.delete(key);
    done.push(key);
    const text = cleanPlan(decoded(Array.from({ length: edit.n }, (_, part) => edit.parts[part] ?? '').join('')));
    if (text) edits.push({ cid: edit.cid, text, by: edit.by, at: edit.at });
  }
  // Halves whose other half never came.
  zone.planParts = Object.fromEntries([...gathered].slice(-mostGathered));
  zone.planDone = done.slice(-mostDone);
  return edits;
}
