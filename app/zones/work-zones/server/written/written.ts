// Keeps a text for each account that an AI writes once, and that stays as its owner edits it.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { WrittenText } from '../../shared/written.ts';

const RETRY_MS = 24 * 3_600_000;

export type NotWritten = { ok: false; error: string; noAi?: true; noSite?: true; busy?: true };
export interface Written {
  get(companyId: string): WrittenText | undefined;
  /** An empty text clears it. */
  save(companyId: string, text: string, by: string): Promise<WrittenText>;
  clear(companyId: string): Promise<WrittenText>;
  /** Without `force` a text that is there stays. */
  write(companyId: string, options?: { force?: boolean }): Promise<{ ok: true; rec: WrittenText } | NotWritten>;
  /** The text, written now where there is none and the last try is a day old. Never fails. */
  forPage(companyId: string): Promise<string>;
}

/** The id of an account's text. */
export const writtenId = {
  company_overview: (companyId: string): string => `about_${companyId}`,
  demo_plan: (companyId: string): string => `plan_${companyId}`,
};

export interface Author {
  table: keyof typeof writtenId;
  /** Rises when the text would be written in another way. */
  version: number;
  /** What it was written from. */
  source: string;
  /** As it is stored. */
  clean(text: string): string;
  /** Told after every save and clear. */
  changed(companyId: string): void;
  /** Writes it, or says why not. */
  author(companyId: string): Promise<{ text: string } | NotWritten>;
}

export function makeWritten(app: App, { table, version, source, clean, changed, author }: Author): Written {
  const { store } = app;
  const writing = new Set<string>();
  const idOf = writtenId[table];
  const isoNow = (): string => new Date(app.now()).toISOString();
  const get = (companyId: string): WrittenText | undefined => store.get(table, idOf(companyId)) ?? undefined;
  const blank = { text: '', source: '', at: '', by: '', triedAt: '', triedVer: 0 };

  /** Reads and writes with nothing between. */
  const put = (companyId: string, fields: Partial<WrittenText>): Promise<WrittenText> =>
    store.put(table, { ...blank, ...get(companyId), ...fields, id: idOf(companyId), companyId });

  async function keep(companyId: string, fields: Partial<WrittenText>): Promise<WrittenText> {
    const rec = await put(companyId, fields);
    changed(companyId);
    return rec;
  }
  const clear = (companyId: string): Promise<WrittenText> => keep(companyId, blank);

  const written: Written = {
    get,
    clear,
    save(companyId, given, by) {
      const text = clean(given);
      return text ? keep(companyId, { text, source: 'edited', at: isoNow(), by: by.slice(0, 90) }) : clear(companyId);
    },
    async write(companyId, { force = false } = {}) {
      if (writing.has(companyId)) return { ok: false, busy: true, error: 'It is being written already. Give it a moment.' };
      writing.add(companyId);
      try {
        const before = get(companyId)?.at;
        const answer = await author(companyId);
        // Without an AI or a website nothing was tried, and the next build may find both.
        if (!('error' in answer) || !(answer.noAi || answer.noSite)) await put(companyId, { triedAt: isoNow(), triedVer: version });
        if ('error' in answer) return answer;
        const text = clean(answer.text);
        if (!text) return { ok: false, error: 'The AI had nothing to say about this account.' };
        const now = get(companyId);
        // What somebody typed meanwhile stays.
        if (now?.text && (now.at !== before || !force)) return { ok: true, rec: now };
        return { ok: true, rec: await keep(companyId, { text, source, at: isoNow(), by: '' }) };
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      } finally {
        writing.delete(companyId);
      }
    },
    async forPage(companyId) {
      const stored = get(companyId);
      if (stored?.text) return stored.text;
      const isDue = app.now() - (Date.parse(stored?.triedAt ?? '') || 0) > RETRY_MS || (stored?.triedVer ?? 0) < version;
      const answer = isDue ? await written.write(companyId).catch(() => undefined) : undefined;
      return answer?.ok ? answer.rec.text : '';
    },
  };
  return written;
}
