import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import { outlookDraftRun, outlookDrafts, sendOutlookDrafts, type DraftRun, type OutlookDraft } from '../../shared/outlook-drafts.ts';
import { askGraph } from '../graph/api.ts';
import { whyHeld } from '../send/send-direct.ts';

interface DraftSender {
  list(): Promise<{ ok: true; drafts: OutlookDraft[] } | Refused>;
  start(ids: readonly string[], pauses?: readonly number[]): Promise<{ ok: true; run: DraftRun } | Refused>;
  progress(): DraftRun | null;
}
export const draftSender: Service<DraftSender> = service('sender of Outlook drafts');

interface GraphDraft {
  id: string;
  subject?: string | null;
  toRecipients?: { emailAddress?: { address?: string } }[];
}

/** Uneven, as a person's are: a mailbox that sends in a steady beat is taken for a machine. */
const usualPauses = [45, 80, 60, 110, 35];
const mostDrafts = 500;
const mostErrors = 8;
const shownForMs = 5 * 60_000;

export function makeDraftSender(app: App): DraftSender {
  let run: DraftRun | null = null;
  /** Outlook may go on listing a draft for a moment after it has left. */
  const sent = new Set<string>();

  async function list(): ReturnType<DraftSender['list']> {
    try {
      const query = `$top=${mostDrafts}&$select=id,subject,toRecipients&$orderby=lastModifiedDateTime%20desc`;
      const response = await askGraph(app, 'GET', `/mailFolders/drafts/messages?${query}`);
      const { value } = (await response.json()) as { value: GraphDraft[] };
      const drafts = value.map(({ id, subject, toRecipients = [] }) => ({
        id,
        subject: subject || '(no subject)',
        to: toRecipients.flatMap(({ emailAddress }) => emailAddress?.address ?? []).join(', '),
      }));
      return { ok: true, drafts: drafts.filter(({ id }) => !sent.has(id)) };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  }

  function finish(ended: DraftRun): void {
    const { done, failed, errors } = ended;
    ended.running = false;
    app.log(`[outlook-drafts] staggered send finished: ${done} sent, ${failed} failed${errors.length ? ` — ${errors.join(' | ')}` : ''}`);
    app.after('the end of a run of Outlook drafts', shownForMs, () => run === ended && (run = null));
  }

  /** Each draft asks for its token afresh: a long run outlives one. */
  async function sendFrom(at: number, drafts: readonly OutlookDraft[], pauses: readonly number[], state: DraftRun): Promise<void> {
    const { id, subject, to } = drafts[at]!;
    const note = (why: string): void => void (state.errors.length < mostErrors && state.errors.push(`${subject}: ${why}`));
    try {
      // Somebody may have asked for no more mail since the run began.
      const held = await whyHeld(app, { purpose: drafts.length > 1 ? 'outreach' : 'personal', to: [to] });
      if (held) {
        state.held += 1;
        note(`not sent, ${held}`);
      } else {
        await askGraph(app, 'POST', `/messages/${encodeURIComponent(id)}/send`, undefined, '');
        sent.add(id);
        state.done += 1;
      }
    } catch (error) {
      state.failed += 1;
      note((error as Error).message.trim());
    }
    if (at + 1 === drafts.length) finish(state);
    else app.after('an Outlook draft', pauses[at % pauses.length]! * 1000, () => sendFrom(at + 1, drafts, pauses, state));
  }

  return {
    list,
    progress: () => run,
    async start(ids, pauses = usualPauses) {
      if (run?.running) return { ok: false, error: 'Drafts are being sent already. Wait until they have left.' };
      const [before, state] = [run, { total: 0, done: 0, failed: 0, held: 0, errors: [], running: true }];
      run = state;
      const listed = await list();
      const waiting = new Map(listed.ok ? listed.drafts.map((draft) => [draft.id, draft]) : []);
      const drafts = [...new Set(ids)].flatMap((id) => waiting.get(id) ?? []);
      if (!drafts.length) {
        run = before;
        return listed.ok ? { ok: false, error: 'None of these drafts is in Outlook’s Drafts folder any more.' } : listed;
      }
      state.total = drafts.length;
      app.after('an Outlook draft', 0, () => sendFrom(0, drafts, pauses, state));
      return { ok: true, run: state };
    },
  };
}

const chosen = {
  ids: z.array(z.string()).min(1, 'Choose at least one draft.'),
  pauses: z.array(z.number().int().min(0).max(3600)).min(1).optional(),
};

export const outlookDraftRoutes: Answered[] = [
  answer(outlookDrafts, {}, (_, { use }) => use(draftSender).list()),
  answer(sendOutlookDrafts, chosen, ({ ids, pauses }, { use }) => use(draftSender).start(ids, pauses)),
  answer(outlookDraftRun, {}, (_, { use }) => ({ ok: true, run: use(draftSender).progress() })),
];
