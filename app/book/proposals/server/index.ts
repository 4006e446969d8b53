import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Store } from '#core/server/store.ts';
import { changedList } from '#core/shared/changed-list.ts';
import * as quote from '../shared/proposal.ts';
import { MAX_TIERS, type Tier, tierLines, tierNamed } from '../shared/proposal.ts';
import { answerNetSheet } from './net-sheet.ts';
import { print } from './print.ts';
import { remove, render, save, sheetOf, withColleagues } from './versions.ts';

const noProduct = (): Reply => refuse(404, 'That product is not in the catalog.');

async function addTier(store: Store, productId: string, given: string): Promise<{ ok: true; added: boolean; tiers: Tier[] } | Reply> {
  const name = given.trim().slice(0, quote.longestTierName);
  if (!name) return refuse(400, 'Give the tier a name.');
  const product = store.get('product', productId);
  if (!product) return noProduct();
  const known = tierLines(product.tiers);
  if (tierNamed(known, name)) return { ok: true, added: false, tiers: known };
  if (known.length >= MAX_TIERS) return refuse(409, `This product already has ${MAX_TIERS} tiers.`);
  const tiers = tierLines([...known, { name }]);
  await store.patch('product', productId, { tiers });
  return { ok: true, added: true, tiers };
}

const oppId = z.string();
const flag = z.boolean().optional();
const versionNumber = z.union([z.string(), z.number()]).optional();
const line = z.looseObject({ per: z.enum(['month', 'year', 'period']).optional() }).transform((typed) => typed as Partial<quote.TypedLine>);
const options = z.object({ title: z.string().optional(), ...Object.fromEntries(Object.keys(quote.switches).map((name) => [name, flag])) });
const draft = { oppId, lines: z.array(line).max(500), opts: (options as z.ZodType<quote.ProposalOptions>).optional() };
const saving = {
  version: versionNumber,
  at: z.string().optional(),
  newVersion: flag,
  markUsed: flag,
  usedAs: z.enum(quote.handOvers).optional(),
  label: z.string().optional(),
};
const tier = z.looseObject({}).transform((typed) => typed as Partial<Tier>);

export const proposals: ServerFeature = {
  keptLists: { opportunity: { proposals: withColleagues } },
  mergedLists: ['tiers'],
  routes: [
    answer(quote.proposalSheet, { oppId, version: z.coerce.number().optional() }, (sent, app) => sheetOf(app, sent.oppId, sent.version)),
    answer(quote.renderProposal, draft, (sent, app) => render(app, sent)),
    answer(quote.saveProposal, { ...draft, ...saving }, (sent, app) => save(app, sent)),
    answer(quote.deleteProposal, { oppId, v: versionNumber, all: flag, force: flag }, (sent, { store }) =>
      remove(store, sent.oppId, sent.all ? 'all' : Number(sent.v), sent.force),
    ),
    answer(quote.proposalPdf, { oppId, version: versionNumber, save: flag }, (sent, app) =>
      print(app, sent.oppId, Number(sent.version), sent.save === true),
    ),
    answer(quote.saveTiers, { productId: z.string(), tiers: z.array(tier), before: z.array(tier).optional() }, async (sent, { store }) => {
      const stored = tierLines(store.get('product', sent.productId)?.tiers);
      const tiers = tierLines(changedList(stored, sent.before ? tierLines(sent.before) : stored, tierLines(sent.tiers)));
      if (tiers.length > MAX_TIERS) return refuse(409, `A product has at most ${MAX_TIERS} tiers.`);
      return (await store.patch('product', sent.productId, { tiers })) ? { ok: true, tiers } : noProduct();
    }),
    answer(quote.addProductTier, { productId: z.string(), name: z.string() }, ({ productId, name }, { store }) =>
      addTier(store, productId, name),
    ),
    ...answerNetSheet,
  ],
  tables: { indexed: { offer: ['listingRef'] } },
};
