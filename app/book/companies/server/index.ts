import { provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { companyLogo } from '../shared/logo.ts';
import { namePartner } from './account.ts';
import { forAccount } from './account-partners.ts';
import { companyCards } from './ai-cards.ts';
import { answerAnalysis } from './analysis.ts';
import { _canonicalizeCompany, _canonicalizePartner } from './canonical.ts';
import { answerCompanyBrief } from './company-brief.ts';
import { answerCompanyCore, answerCompanyFamily } from './company-core.ts';
import { makeCompanyIndex } from './company-index.ts';
import { answerCompanyList } from './company-list.ts';
import { answerCompanyReport } from './company-report.ts';
import { makeContactCompany } from './contact-company.ts';
import { _acctPartners, companies as companiesService, companyPages, enrichment } from './door.ts';
import { makeEnrichment } from './enrich/enrichment.ts';
import { answerApolloPeople } from './enrich/apollo-people.ts';
import { answerApollo } from './enrich/from-apollo.ts';
import { answerEnrich } from './enrich/from-website.ts';
import { answerEnrichUndo } from './enrich-undo.ts';
import { makeEvidence } from './evidence.ts';
import { makeHierarchy, olderIds } from './hierarchy.ts';
import { accountGone, joinNamed, joinNaming, makeAccountGone, moveToNamed } from './join-named.ts';
import { answerCompanyLink } from './link.ts';
import { answerCompanyLogo } from './logo.ts';
import { answerNews } from './news/answer-news.ts';
import { makeNewsWatch } from './news/watch.ts';
import { grab } from './page-text.ts';
import { _linkParentBackfill, moveParentLink } from './parent-links.ts';
import { answerSiteFraming } from './site-framing.ts';
import { answerSiteText } from './site-text.ts';
import { answerSplit } from './split.ts';
import { makeOnWrite, type Plan } from './website-rule.ts';

const websiteRule: Service<(write: Write) => Promise<Plan | null>> = service('the website rule');

export const companies: ServerFeature = {
  services: [
    provide(_acctPartners, (app) => ({ forAccount: (...given) => forAccount(app, ...given) })),
    provide(companiesService, (app) => ({
      ...makeHierarchy(app),
      index: makeCompanyIndex(app),
      _sigMaps: makeEvidence(app),
      contactCompany: () => makeContactCompany(app.store),
      joinNamed: (...given) => joinNamed(app, ...given),
      joinNaming: (names) => joinNaming(app, names),
      moveToNamed: (...given) => moveToNamed(app, ...given),
    })),
    provide(companyPages, (app) => ({ grab: (...given) => grab(app, ...given) })),
    provide(enrichment, makeEnrichment),
    provide(accountGone, makeAccountGone),
    provide(websiteRule, (app) =>
      makeOnWrite({ db: app.store, refetch: (_table, id) => app.api(companyLogo, { id, fetch: 1 }), log: app.log }),
    ),
  ],
  routes: [
    ...answerAnalysis,
    ...answerNews,
    answerCompanyBrief,
    answerCompanyCore,
    answerCompanyFamily,
    answerApollo,
    ...answerApolloPeople,
    answerEnrich,
    answerEnrichUndo,
    answerCompanyLink,
    answerCompanyList,
    answerCompanyLogo,
    answerCompanyReport,
    answerSiteFraming,
    answerSiteText,
    answerSplit,
  ],
  tables: { indexed: { company: ['parentCompanyId', ...olderIds] } },
  beforeWrite(incoming, { store }) {
    const { table, record, previous } = incoming;
    namePartner(incoming, store);
    if (table === 'company') _canonicalizeCompany(record, previous);
    else if (table === 'partner') _canonicalizePartner(record, previous);
  },
  onWrite(write, app) {
    const { action, table, record, actor, into } = write;
    // Whom these people reach is settled first, by the account that they name.
    if (action === 'delete' && (table === 'company' || table === 'partner') && actor === 'user' && !into) app.use(accountGone)(record.id);
    return Promise.all([moveParentLink(write, app), app.use(websiteRule)(write)]);
  },
  /** People and deals may be on file before their account, and still are once it was deleted: typed in again, it has them. */
  async afterTyped(type, record, app) {
    if (isAccount(type)) await joinNaming(app, [displayName(type, record)]);
  },
  cardContracts: companyCards,
  start(app) {
    app.after('the links to accounts', 20_000, () => _linkParentBackfill(app));
    app.every('the news watch', 900_000, makeNewsWatch(app));
  },
};
