import { draftFromOutside } from '#ai/agents/shared/queue-routes.ts';
import { withoutMarks } from '#ai/models/shared/own-words.ts';
import { aFlag, aNumber, aText, inputOf, someTexts, type ToolInput } from '#ai/tools/shared/tool.ts';
import { dealList, dealPeople } from '#book/deals/shared/deal-routes.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { proposalPdf, proposalSheet, renderProposal, saveProposal } from '#book/proposals/shared/proposal.ts';
import type { Basis, ListedVersion, ProposalLine, ProposalVersion, Sheet } from '#book/proposals/shared/proposal.ts';
import { totalsOf, warningsOf, type Totals, type WorkedLine } from '#book/proposals/shared/totals.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { fullMoney as money } from '#book/records/shared/short-money.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import type { Io } from './io.ts';
import { aChoice, lines, objectsOf, someObjects, textOf, textsOf, type OutsideTool } from './tool.ts';

type Deal = Opportunity & { companyName?: string };

function labelOf({ name = '', company, companyName }: Deal): string {
  return company || companyName ? `${name} -- ${company || companyName}` : name;
}

async function sheetOf(io: Io, args: ToolInput): Promise<Sheet> {
  const wanted = textOf(args['deal']);
  if (!wanted) throw new Error('deal is required (its id or name)');
  const version = Number(args['version']) || undefined;
  const byId = /^opp?-[a-z0-9]+$/i.test(wanted) && (await io.api(proposalSheet, { oppId: wanted, version }).catch(() => undefined));
  if (byId) return byId;

  const { opps } = await io.api(dealList, { mode: 'work' });
  const key = wanted.toLowerCase();
  const exact = opps.filter((deal) => [deal.id, labelOf(deal), deal.name].some((text) => text?.toLowerCase() === key));
  const found = exact.length ? exact : opps.filter((deal) => labelOf(deal).toLowerCase().includes(key));
  if (!found[0]) throw new Error(`no deal matches "${wanted}"`);
  if (found.length === 1) return io.api(proposalSheet, { oppId: found[0].id, version });
  const named = found.slice(0, 8).map((deal) => `${labelOf(deal)} [${deal.id}]${deal.stage ? ` (${deal.stage})` : ''}`);
  throw new Error(`${found.length} deals match "${wanted}" -- say which: ${named.join('; ')}`);
}

function versionOf({ latest, opportunity }: Sheet, args: ToolInput): ProposalVersion {
  if (!latest) throw new Error(`${opportunity.name} has no quote yet. Save one with save_proposal first.`);
  if (args['version'] && latest.v !== Number(args['version']))
    throw new Error(`there is no v${textOf(args['version'])}. get_proposal lists the versions.`);
  return latest;
}

const handedOver: Record<string, string> = { email: 'sent by email', pdf: 'downloaded as a PDF', filed: 'filed on the account' };

function versionLine({ v, label, lineCount, at, used, usedAs = 'zone' }: ListedVersion): string {
  return `v${v}${label ? ` "${label}"` : ''} -- ${lineCount} line(s), ${at.slice(0, 10)} -- ${used ? (handedOver[usedAs] ?? 'handed over') : 'working, not sent'}`;
}

function quoteLine({ when, year, name, tier, qty, unitPrice, discountPct, lineTotal }: WorkedLine): string {
  const time = when ? `${when}: ` : year ? `Year ${year}: ` : '';
  return `- ${time}${name}${tier && ` (${tier})`} -- ${qty} x ${money(unitPrice)}${discountPct ? ` less ${discountPct}%` : ''} = ${money(lineTotal)}`;
}

function splitOf({ years, periods, perYear }: Totals): string {
  if (years.length) return `By year: ${years.map(({ year, subtotal }) => `Y${year} ${money(subtotal)}`).join(', ')}.`;
  if (periods.length) return `By period: ${periods.map(({ label, subtotal }) => `${label} ${money(subtotal)}`).join(', ')}.`;
  return perYear ? `Per year ${money(perYear)}.` : '';
}

function totalsText(totals: Totals, warnings: readonly string[]): string {
  const { subtotal, discountTotal, net, contractTotal, months, oppAmount, firstYear } = totals;
  const split = splitOf(totals);
  const compared = split ? firstYear : net;
  return lines(
    totals.lines.map(quoteLine),
    `Subtotal ${money(subtotal)}${discountTotal ? `, discount ${money(discountTotal)}` : ''}, net ${money(net)}.`,
    split,
    `Contract total ${money(contractTotal || net)}${months ? ` over ${months} months` : ''}.`,
    oppAmount &&
      Math.round(compared) !== Math.round(oppAmount) &&
      `The deal says ${money(oppAmount)}; this quote's ${split ? 'first year' : 'net'} is ${money(compared)}.`,
    warnings.length && ['Warnings:', ...warnings.map((warning) => `- ${warning}`)],
  );
}

function cleanLine(line: ToolInput): ProposalLine {
  const text = (key: string): string => textOf(line[key]);
  const figure = (key: string): number => {
    const value = readAmount(line[key] || 0);
    if (value === undefined) throw new Error(`${key} of "${text('name')}" must be a plain number`);
    return value;
  };
  return {
    productId: text('productId'),
    name: text('name'),
    tier: text('tier'),
    unit: text('unit'),
    note: text('note'),
    year: figure('year'),
    qty: figure('qty') || 1,
    unitPrice: figure('unitPrice'),
    discountPct: figure('discountPct'),
    ...(figure('months') > 0 && {
      startMonth: figure('startMonth') || 1,
      months: figure('months'),
      per: (text('per') || 'month') as Basis,
    }),
  };
}

const deal = aText('The deal’s id or name.');
const version = aNumber('The version’s number; the latest when absent.');
const lineSchema = inputOf(
  {
    name: aText('The item.'),
    productId: aText('Its product, from get_proposal.'),
    tier: aText('One of the product’s tiers.'),
    qty: aNumber('The quantity.'),
    unitPrice: aNumber('The price of one unit for a year; on a line with months, for its per.'),
    unit: aText('What a unit is, such as seat.'),
    discountPct: aNumber('The discount in per cent.'),
    year: aNumber('The contract year that it applies to; 0 for every year.'),
    months: aNumber('Only for a line that runs for months of its own.'),
    startMonth: aNumber('The contract month in which such a line starts.'),
    per: aChoice('What such a line’s price is for.', ['month', 'year', 'period']),
    note: aText('Printed under the item.'),
  },
  'name',
);

export const TOOLS: OutsideTool[] = [
  {
    name: 'get_proposal',
    description: 'A deal’s quote: the products and their tiers, the versions, and what the latest says.',
    input_schema: inputOf({ deal, version }, 'deal'),
    presses: [proposalSheet, dealList],
    async run(args, io) {
      const { opportunity, products, versions, latest } = await sheetOf(io, args);
      // A version keeps the term with which it was saved.
      const terms = { amount: opportunity.amount, termMonths: latest?.termMonths ?? 0 };
      const shown = latest && totalsOf(latest.lines, terms);
      const catalog = products.slice(0, 60).map(({ id, name, tiers, onDeal }) => {
        return `- [${id}] ${name}${onDeal ? ' (on this deal)' : ''}${tiers.length ? ` -- tiers: ${tiers.map((tier) => tier.name).join(', ')}` : ''}`;
      });
      return lines(
        `${opportunity.name} [${opportunity.id}]${opportunity.amount ? `, ${money(opportunity.amount)}` : ''}${opportunity.termMonths ? `, ${opportunity.termMonths} months` : ''}`,
        catalog.length && ['Products:', ...catalog],
        products.length > catalog.length && `…and ${products.length - catalog.length} more; find them with query_records.`,
        lines(versions.map(versionLine)) || 'No versions yet.',
        shown && [`v${latest.v} says:`, totalsText(shown, warningsOf(shown, terms))],
      );
    },
  },
  {
    name: 'save_proposal',
    description:
      'Price a quote on a deal. With preview true it shows totals and warnings and saves nothing; show those to the user first. Never invent a price.',
    input_schema: inputOf(
      {
        deal,
        lines: someObjects('Every line of the quote.', lineSchema),
        preview: aFlag('Only show what it comes to.'),
        title: aText('The document’s title.'),
        label: aText('A name for this version.'),
        version: aNumber('The working version to rewrite; a new one is made when absent.'),
      },
      'deal',
      'lines',
    ),
    presses: [saveProposal, renderProposal, proposalSheet, dealList],
    async run(args, io) {
      const { opportunity, latest } = await sheetOf(io, args);
      const [title, label] = [textOf(args['title']), textOf(args['label'])];
      const draft = {
        oppId: opportunity.id,
        lines: objectsOf(args['lines'])
          .map(cleanLine)
          .filter(({ name }) => name),
        opts: { ...latest?.opts, ...(title && { title }) },
      };
      if (!draft.lines.length) throw new Error('lines is required: at least one line with a name');
      const { totals, warnings } = await io.api(renderProposal, draft);
      const stage = (await io.api(dealList, { mode: 'work' })).opps.find(({ id }) => id === opportunity.id)?.stage ?? '';
      const text = totalsText(totals, /closed|won|lost/i.test(stage) ? [...warnings, `This deal is closed (${stage}).`] : warnings);
      if (args['preview'] === true) return `Preview for ${opportunity.name}; nothing is saved.\n${text}`;
      const saved = await io.api(saveProposal, { ...draft, version: textOf(args['version']), ...(label && { label }) });
      return `Saved v${saved.version} on ${opportunity.name}.\n${text}`;
    },
  },
  {
    name: 'file_proposal_pdf',
    description: 'File a saved quote as a PDF in the account’s Files. That version is never rewritten afterwards.',
    input_schema: inputOf({ deal, version }, 'deal'),
    presses: [proposalPdf, proposalSheet, dealList],
    async run(args, io) {
      const sheet = await sheetOf(io, args);
      const filed = await io.api(proposalPdf, { oppId: sheet.opportunity.id, version: versionOf(sheet, args).v, save: true });
      return `Filed v${filed.version} as "${filed.filename}" in the account’s Files.`;
    },
  },
  {
    name: 'draft_proposal_email',
    description: 'Draft the mail that carries a saved quote to the deal’s people. It waits in zovira for the user to send.',
    input_schema: inputOf(
      {
        deal,
        version,
        message: aText('The words above the quote.'),
        subject: aText('The subject.'),
        to: someTexts('Addresses or contact ids; the deal’s people when absent.'),
      },
      'deal',
    ),
    presses: [saveProposal, proposalSheet, dealList, dealPeople, draftFromOutside],
    async run(args, io) {
      const sheet = await sheetOf(io, args);
      const { id: oppId, name } = sheet.opportunity;
      const { v, lines: quoted, opts, termMonths } = versionOf(sheet, args);
      const { contractTotal, net } = totalsOf(quoted, { amount: sheet.opportunity.amount, termMonths });
      const named = textsOf(args['to']);
      const to = named.length ? named : (await io.api(dealPeople, { id: oppId })).people.flatMap(({ email }) => email || []);
      if (!to.length) throw new Error('nobody on this deal has an email address. Ask the user whom it goes to, and give that as to.');
      const quote = { oppId, lines: quoted, opts };
      const saved = await io.api(saveProposal, { ...quote, version: v });
      const words = textsOf(withoutMarks(textOf(args['message'])).split(/\n{2,}/)).map(
        (paragraph) => `<p>${xmlText(paragraph).replaceAll('\n', '<br>')}</p>`,
      );
      const subject = textOf(args['subject']) || `${opts.title || 'Pricing'} — ${name}`;
      const { draft } = await io.api(draftFromOutside, {
        to,
        subject,
        body: words.join('') + saved.html,
        entity_type: 'opportunity',
        entity_id: oppId,
        why: `Quote v${saved.version}`,
      });
      // Only now: a draft that was refused hands nothing over.
      await io.api(saveProposal, { ...quote, version: saved.version, markUsed: true, usedAs: 'email' });
      return `Drafted "${draft.subject}" with v${saved.version} to ${draft.to}. That quote comes to ${money(contractTotal || net)}. It waits under "Waiting on you" until the user sends it.`;
    },
  },
];
