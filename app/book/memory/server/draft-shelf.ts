import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isTableName } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { forPrompt } from '../shared/prompts.ts';
import { memoryBuilds } from './build.ts';
import { _recall, type DraftShelf } from './door.ts';

const [shelfHits, patienceMs] = [4, 5000];
const [debounceMs, secondTryMs] = [5000, 180_000];

/** Whom a draft is for: a partner is an account like others. */
export function accountOf({ store }: Pick<App, 'store'>, type: string, id: string): { name: string; industry: string } {
  const record = (isTableName(type) && store.get(type, id)) || {};
  const company = (isAccount(type) ? record : accountWith(store, firstText(record, 'companyId', 'partnerId'))?.record) ?? {};
  const name = firstText(company, 'companyName', 'name') || firstText(record, 'company', 'companyName');
  return { name: name.slice(0, 120), industry: firstText(company, 'companyIndustry', 'industry').slice(0, 80) };
}

export function makeDraftShelf(app: App): DraftShelf {
  let calls = 0;

  const kick: DraftShelf['kick'] = async (second = false) => {
    if (!app.use(ai)._aiReady()) return { ok: false, error: 'No AI is set up yet.' };
    const started = app.use(memoryBuilds).start({ kinds: ['document'] });
    // The running build may have passed the documents already.
    if (started.alreadyRunning && !second) app.after('the index of the shelf', secondTryMs, () => kick(true));
    return started;
  };

  return {
    kick,
    reindex() {
      const own = ++calls;
      app.after('the index of the shelf', debounceMs, () => own === calls && kick());
      return true;
    },
    async forDraft({ entityType, entityId, intent }) {
      try {
        const { name, industry } = accountOf(app, entityType, entityId);
        const question = [intent || 'What we offer, our pricing and customer results', name && `for ${name}`, industry && `in ${industry}`]
          .filter(Boolean)
          .join(' ');
        const recalled = await app.use(_recall)({ question, company: name, similar: false, orgK: shelfHits, timeoutMs: patienceMs });
        const sources = [...new Set(recalled.org?.map(({ title }) => title))].filter(Boolean);
        return { text: forPrompt(recalled), sources, note: recalled.note ?? '' };
      } catch (error) {
        return { text: '', sources: [], note: reasonOf(error) };
      }
    },
  };
}
