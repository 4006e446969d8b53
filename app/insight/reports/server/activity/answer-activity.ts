import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { ownTeam } from '#book/companies/shared/own-team.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { startOfLast } from '#book/records/shared/calendar-day.ts';
import { _rowVal } from '#book/records/shared/cell-value.ts';
import { messageFiles } from '#mail/mailbox/server/door.ts';
import {
  accountGroupings,
  accountMail,
  accountReport,
  contactActivity,
  memberMail,
  type AccountGroup,
  type AccountGrouping,
  type ReportMail,
} from '../../shared/activity.ts';
import { brandKitOf } from '../../shared/brand-kit.ts';
import { allTime } from '../../shared/report-document.ts';
import { filterTest } from '../../shared/report-values.ts';
import { filters as filtersSent } from '../data/answer-data.ts';
import { accountsOfMember } from './member-mail.ts';
import { byCompany, emailsTo, writtenTo, type WrittenTo } from './written-to.ts';

const groupings = Object.keys(accountGroupings) as AccountGrouping[];

function ownerOf({ account }: WrittenTo): string {
  const member = ownTeam(account?.['accountTeam']).find(({ isOwner }) => isOwner);
  return (member?.name || member?.email || String(account?.['accountOwner'] ?? '')).trim();
}

/** A field as reports choose and group by it: the company is the one on file, and who names no manager has their account's. */
function valueOf(person: WrittenTo, field: string): unknown {
  const own = _rowVal(person.contact, field);
  if (field === 'company') return person.account?.['companyName'] || own;
  return field === 'nam' ? own || ownerOf(person) : own;
}

/** The groups that a contact counts in: with an account team of three, each of them. */
export function groupKeys(person: WrittenTo, groupBy: AccountGrouping): string[] {
  if (groupBy === 'account_owner') return [ownerOf(person) || 'No account owner'];
  if (groupBy === 'account_team') {
    const names = ownTeam(person.account?.['accountTeam']).map(({ name, email }) => (name || email || '').trim());
    const members = new Set(names.filter(Boolean));
    return members.size ? [...members] : ['No account team'];
  }
  return [String(valueOf(person, groupBy) ?? '').trim() || `No ${accountGroupings[groupBy].toLowerCase()}`];
}

const sinceOf = (app: App, days: number): string => (days >= allTime ? '' : new Date(startOfLast(days, app.now())).toISOString());

async function grouped(app: App, days: number, groupBy: AccountGrouping): Promise<Map<string, WrittenTo[]>> {
  const groups = new Map<string, WrittenTo[]>();
  await eachInSteps(await writtenTo(app, sinceOf(app, days)), (person) => {
    for (const key of groupKeys(person, groupBy)) {
      const group = groups.get(key);
      if (group) group.push(person);
      else groups.set(key, [person]);
    }
  });
  return groups;
}

async function writeMail(app: App, mail: ReportMail): Promise<{ file: string; pdfSidecar?: string }> {
  const { nam, recipient, subject, htmlBody: html, textBody: text, attachPdf } = mail;
  const folder = join(app.dataDir, 'out');
  await mkdir(folder, { recursive: true });
  const name = safeFileName(
    `Report_${nam.replace(/[^\p{L}\p{M}\p{N}]/gu, '_')}_${new Date(app.now()).toISOString().replace(/[:.]/g, '-')}`,
  );
  const pdf = attachPdf ? await app.use(pdfPrinter).htmlToPdfBuffer(html) : undefined;
  const pdfSidecar = `${name}.pdf`;
  const attachments = pdf ? [{ name: pdfSidecar, mime: 'application/pdf', data: Buffer.from(pdf).toString('base64') }] : [];
  const to = recipient ? [recipient] : [];
  // The mark opens the file as a new message, ready to be sent.
  const file = await app.use(messageFiles).write({ from: '', to, subject, html, text, attachments, headers: { 'X-Unsent': '1' } });
  await writeFile(join(folder, `${name}.eml`), file);
  if (!pdf) return { file: `${name}.eml` };
  await writeFile(join(folder, pdfSidecar), pdf);
  return { file: `${name}.eml`, pdfSidecar };
}

export const answerActivity: Answered[] = [
  answer(
    contactActivity,
    {
      filters: filtersSent.optional(),
      days: z.number().int().min(0).optional(),
      brandId: z.string().optional(),
      title: z.string().optional(),
    },
    async ({ filters = {}, days, brandId, title }, app) => {
      const tests = Object.entries(filters).map(([field, filter]) => ({ field, test: filterTest(filter, field) }));
      const all = await writtenTo(app, sinceOf(app, days || allTime));
      const chosen = all.filter((person) => tests.every(({ field, test }) => test(valueOf(person, field))));
      const brand = brandKitOf(app.store.getAll('brand'), brandId);
      return { ok: true, title: title || 'Activity Report', ...(brand && { brand }), ...(days && { days }), companies: byCompany(chosen) };
    },
  ),
  answer(
    accountReport,
    {
      days: z.coerce.number().int().min(0),
      groupBy: z.enum(groupings).optional(),
      filterValue: z.string().optional(),
      namesOnly: z.stringbool().optional(),
    },
    async ({ days, groupBy = 'nam', filterValue, namesOnly }, app) => {
      const groups = [...(await grouped(app, days, groupBy))].filter(([nam]) => !filterValue || nam === filterValue);
      const nams = groups.map(([nam, people]): AccountGroup => ({
        nam,
        companies: namesOnly ? [] : byCompany(people),
        contacts: people.length,
        emails: emailsTo(people),
      }));
      return { ok: true, nams: nams.toSorted((a, b) => b.emails - a.emails), fields: groupings };
    },
  ),
  answer(memberMail, { member: z.string().trim().min(1) }, async ({ member }, app) => {
    const accounts = await accountsOfMember(app, member);
    const sum = (way: 'sent' | 'received'): number => accounts.reduce((total, account) => total + account[way], 0);
    return { ok: true, accounts, totals: { sent: sum('sent'), received: sum('received') } };
  }),
  answer(
    accountMail,
    {
      nam: z.string(),
      recipient: z.string().trim(),
      subject: z.string(),
      htmlBody: z.string().min(1),
      textBody: z.string(),
      attachPdf: z.boolean(),
    },
    async (mail, app) => {
      try {
        return { ok: true, ...(await writeMail(app, mail)) };
      } catch (error) {
        app.log(`[reports] no message file: ${(error as Error).stack}`);
        return { ok: false, error: (error as Error).message };
      }
    },
    { maxBytes: 200 * 1024 * 1024 },
  ),
];
