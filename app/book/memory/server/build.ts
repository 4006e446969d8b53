import { hash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { behindTheScenes, pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ai } from '#ai/models/server/door.ts';
import { memoryKinds, type Built, type MemoryJob, type MemoryKind, type Started } from '../shared/memory.ts';
import { chunkText } from '../shared/passages.ts';
import { embedTexts, memRoute } from './embedding.ts';
import { sourceOf, type Entry, type Source } from './sources.ts';
import { memoryTable, type Passage } from './table.ts';

export interface BuildOptions {
  /** All when absent. */
  kinds?: readonly string[] | undefined;
  /** Embeds also what has not changed. */
  full?: boolean | undefined;
  /** Reads only the records written since the last build. */
  auto?: boolean;
}
type Progress = Pick<MemoryJob, 'phase' | 'embedded' | 'total' | 'skipped' | 'removed'>;

const batch = 32;
const textHash = (text: string): string => hash('sha1', text, 'base64url');

/** One kind after its scan. Only ids wait: the passages are cut again when their turn comes. */
interface Scanned {
  kind: MemoryKind;
  source: Source;
  waiting: string[];
  startedAt: string;
}

class Build {
  private readonly app: App;
  private readonly options: BuildOptions;
  private readonly progress: Progress;
  private model: string;
  constructor(app: App, options: BuildOptions, progress: Progress) {
    this.app = app;
    this.options = options;
    this.progress = progress;
    this.model = memRoute(app.loadConfig()).model;
  }

  async run(): Promise<Built> {
    const { app, options, progress } = this;
    const rebuilt = !options.kinds && (await this.startOver());
    Object.assign(progress, { phase: 'scan', total: 0, removed: 0 });
    const scanned: Scanned[] = [];
    for (const kind of Object.keys(memoryKinds) as MemoryKind[]) {
      if (options.kinds && !options.kinds.includes(kind)) continue;
      // What can't be read is not empty: its passages stay.
      await this.scan(kind).then(
        (one) => scanned.push(one),
        (error: unknown) => app.log(`[memory] ${kind} could not be read: ${reasonOf(error)}`),
      );
    }
    progress.phase = 'embed';
    for (const one of scanned) await this.embed(one);
    return { embedded: progress.embedded, skipped: progress.skipped, removed: progress.removed, model: this.model, rebuilt };
  }

  /** Vectors of another model are of no use, but they go only once the new one has answered. */
  private async startOver(): Promise<boolean> {
    const table = this.app.use(memoryTable);
    const counts = table.counts();
    const isKnown = (): boolean => counts.some(({ model }) => model === this.model);
    if (!counts.length || isKnown()) return false;
    this.model = (await embedTexts(this.app, ['memory'])).model;
    if (isKnown()) return false;
    Object.assign(this.progress, { phase: 'wipe', total: counts.reduce((sum, { passages }) => sum + passages, 0) });
    await table.wipe((removed) => (this.progress.removed = removed));
    return true;
  }

  /** Brings tags up to date and removes the passages that a record has lost; gives those that need a vector. */
  private compare(kind: string, id: string, entry: Entry | null): { fresh: Passage[]; unchanged: number } {
    const table = this.app.use(memoryTable);
    const stored = new Map(table.lightRows(kind, id).map((row) => [row.n, row]));
    const passages = entry ? chunkText(entry.text).map((text, n) => ({ ...entry.tags, n, text, hash: textHash(text) })) : [];
    if ([...stored.keys()].some((n) => n >= passages.length)) this.progress.removed += table.removeRef(kind, id, passages.length);
    const tagged = ['title', 'date', 'companyId', 'company'] as const;
    if (entry && [...stored.values()].some((row) => tagged.some((tag) => row[tag] !== entry.tags[tag]))) table.retag(entry.tags);
    const fresh = passages.filter(
      ({ n, hash: own }) => this.options.full || stored.get(n)?.hash !== own || stored.get(n)?.model !== this.model,
    );
    return { fresh, unchanged: passages.length - fresh.length };
  }

  private async scan(kind: MemoryKind): Promise<Scanned> {
    const { app, progress } = this;
    const table = app.use(memoryTable);
    const startedAt = app.store.rawAll<{ now: string }>(`SELECT datetime('now') AS now`)[0]!.now;
    const source = await sourceOf(app, kind);
    const waiting: string[] = [];
    const isOneModel = table.counts().every((count) => count.kind !== kind || count.model === this.model);
    for await (const id of source.idsSince(this.options.auto && isOneModel ? table.place(kind) : '')) {
      const { fresh, unchanged } = this.compare(kind, id, source.read(id));
      progress.skipped += unchanged;
      progress.total += fresh.length;
      if (fresh.length) waiting.push(id);
      await pause();
    }
    for await (const ids of table.refIds(kind)) for (const id of source.gone(ids)) progress.removed += table.removeRef(kind, id);
    return { kind, source, waiting, startedAt };
  }

  private async embed({ kind, source, waiting, startedAt }: Scanned): Promise<void> {
    const table = this.app.use(memoryTable);
    const ready: Passage[] = [];
    const flush = async (least: number): Promise<void> => {
      while (ready.length >= least) {
        const passages = ready.splice(0, batch);
        const { vecs, model } = await embedTexts(
          this.app,
          passages.map(({ text }) => text),
        );
        table.write(passages, vecs, model);
        // A record that was deleted meanwhile must not come back by its passages.
        for (const id of source.gone([...new Set(passages.map(({ refId }) => refId))])) table.removeRef(kind, id);
        this.progress.embedded += passages.length;
      }
    };
    for (const id of new Set(waiting)) {
      ready.push(...this.compare(kind, id, source.read(id)).fresh);
      await flush(batch);
      await pause();
    }
    await flush(1);
    table.savePlace(kind, startedAt);
  }
}

export interface MemoryBuilds {
  /** Builds in the background, unless a build runs. */
  start(options: BuildOptions): Started;
  /** Starts the hourly build when it is due. */
  _memAutoTick(): void;
  job(): MemoryJob;
  /** Resolves when no build runs. */
  done(): Promise<void>;
}
export const memoryBuilds: Service<MemoryBuilds> = service('builds of the memory');

const hour = 3_600_000;
const idle: MemoryJob = { running: false, auto: false, phase: '', embedded: 0, total: 0, skipped: 0, removed: 0, error: '', startedAt: 0 };

export function makeMemoryBuilds(app: App): MemoryBuilds {
  let _memJob = idle;
  let ended = Promise.resolve();

  async function buildIndex(options: BuildOptions): Promise<void> {
    try {
      const result = await new Build(app, options, _memJob).run();
      await app.saveConfig({ memLastIndexAt: new Date(app.now()).toISOString() });
      _memJob = { ..._memJob, running: false, phase: 'done', result };
      if (options.auto && (result.embedded || result.removed))
        app.log(`[memory] auto index: ${result.embedded} embedded, ${result.removed} removed`);
    } catch (error) {
      _memJob = { ..._memJob, running: false, phase: 'error', error: reasonOf(error) };
      app.log(`${options.auto ? '[memory] auto index:' : '[memory/index]'} ${_memJob.error}`);
    }
  }

  function start(options: BuildOptions): Started {
    const { running, phase, embedded, total, startedAt } = _memJob;
    if (running) return { ok: true, alreadyRunning: true, phase, embedded, total, startedAt };
    _memJob = { ...idle, running: true, auto: Boolean(options.auto), phase: 'starting', startedAt: app.now() };
    // No job of the server's, which a quit would wait for: the next build goes on where this one stopped.
    ended = behindTheScenes(() => buildIndex(options));
    return { ok: true };
  }

  return {
    start,
    _memAutoTick() {
      const { memAutoIndex, memLastIndexAt = '' } = app.loadConfig();
      // A build that failed waits its hour too.
      const isRecent = [Date.parse(memLastIndexAt), _memJob.startedAt].some((at) => Math.abs(app.now() - at) < hour);
      if (memAutoIndex !== false && !isRecent && app.use(ai)._aiReady()) start({ auto: true });
    },
    job: () => ({ ..._memJob }),
    done: () => ended,
  };
}
