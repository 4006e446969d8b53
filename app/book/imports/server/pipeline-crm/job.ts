import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { tableName } from '#core/shared/records.ts';
import { deals } from '#book/deals/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { columns } from '#book/records/server/door.ts';
import type { PipelineOutcome, PipelineStatus } from '../../shared/pipeline-crm.ts';
import { makeClient, type Client } from './client.ts';
import { fieldsLine, newReport, summary, type RecordKind, type Report } from './report.ts';
import { runImport, type Dependencies, type ImportOptions } from './run-import.ts';

export interface JobOptions extends ImportOptions {
  /** For a run that brings in one company's history alone. */
  account?: { id: string; name: string };
}
export interface PipelineJob {
  status(): PipelineStatus;
  /** Goes on in the background; false while a run is under way. */
  start(options: JobOptions): boolean;
  client(): Client;
}
type JobState = Omit<PipelineStatus, 'ok' | 'connected'>;

const source = 'pipeline-crm';

/** The one import from Pipeline CRM that may run at a time, and what came of the last. */
export function makePipelineJob(app: App): PipelineJob {
  const { store, log } = app;
  let _pcJob: JobState = {
    running: false,
    dryRun: false,
    step: '',
    line: '',
    accountId: '',
    last: app.loadConfig().pipelineCrmLast ?? null,
  };

  function client(): Client {
    const config = app.loadConfig();
    return makeClient({
      token: config.pipelineCrmToken ?? '',
      appKey: config.pipelineCrmAppKey ?? '',
      fetch: app.fetch,
      base: address(config, 'pipelineCrmUrl'),
    });
  }

  async function run(options: JobOptions): Promise<void> {
    const { dryRun, account } = options;
    const progress: Dependencies['progress'] = (step, report) => void Object.assign(_pcJob, { step, line: summary(report) });
    const report = await makeAddNote(app)
      .then((addNote) =>
        runImport({ client: client(), store, addNote, registerFields: (fields) => registerFields(app, fields), progress }, options),
      )
      .catch((error: Error): Report => {
        log(`[pipeline-crm] import: ${error.stack}`);
        return { ...newReport(dryRun), ok: false, error: reasonOf(error) };
      });
    if (!dryRun) await joinPeople(app);
    const last = outcomeOf(app, report, account);
    _pcJob = { running: false, dryRun, step: '', line: '', accountId: '', last };
    log(`[pipeline-crm] ${dryRun ? 'preview' : 'import'}: ${last.ok ? last.line : `stopped: ${last.error}`}`);
    if (report.errors.length) log(`[pipeline-crm] could not read: ${report.errors.slice(0, 10).join(' | ')}`);
    await keepOutcome(app, last, report).catch((error: Error) => log(`[pipeline-crm] the outcome was not kept: ${error.message}`));
  }

  return {
    client,
    status: () => ({ ok: true, connected: Boolean(app.loadConfig().pipelineCrmToken), ..._pcJob }),
    start(options) {
      if (_pcJob.running) return false;
      _pcJob = {
        ..._pcJob,
        running: true,
        dryRun: options.dryRun,
        step: 'Reading the names of the fields',
        line: '',
        accountId: options.account?.id ?? '',
      };
      void run(options);
      return true;
    },
  };
}

/** The deals name their people only by id so far. */
async function joinPeople({ use, log }: App): Promise<void> {
  await use(deals)
    .joinPeople()
    .catch((error: Error) => log(`[pipeline-crm] the people of deals: ${error.message}`));
}

function outcomeOf({ now }: App, report: Report, account: JobOptions['account']): PipelineOutcome {
  const hasRead = [report.companies, report.people, report.deals, report.notes].some(({ read }) => read > 0);
  return {
    ok: report.ok,
    dryRun: report.dryRun,
    at: new Date(now()).toISOString(),
    line: report.ok || hasRead ? summary(report) : '',
    fieldsLine: fieldsLine(report),
    error: report.error,
    errors: report.errors.length,
    accountId: account?.id ?? '',
    account: account?.name ?? '',
    notesAdded: report.notes.added,
    peopleNew: report.people.created,
    dealsNew: report.deals.created,
  };
}

/** A run over the whole book is remembered, also over a restart; one company's is noted on the company. */
async function keepOutcome({ store, saveConfig }: App, last: PipelineOutcome, report: Report): Promise<void> {
  const { companies, people, deals, notes, errors } = report;
  const isDone = last.ok && !last.dryRun;
  if (!last.accountId) await saveConfig({ pipelineCrmLast: last });
  else if (isDone) await store.patch(tableName('company'), last.accountId, { pipelineCrmPulledAt: last.at });
  if (!isDone) return;
  const counts = {
    companiesCreated: companies.created,
    companiesMatched: companies.matched,
    contactsCreated: people.created,
    contactsUpdated: people.filled,
    dealsCreated: deals.created,
    notesAdded: notes.added,
  };
  const updated = companies.filled + people.filled;
  await store.put('import_log', {
    id: `imp_${Date.parse(last.at).toString(36)}`,
    at: last.at,
    source,
    label: last.account ? `Pipeline CRM: ${last.account}` : 'Pipeline CRM',
    entity: 'company+contact+opportunity+note',
    counts,
    summary: {
      created: companies.created + people.created + deals.created + notes.added,
      updated,
      duplicate: companies.matched + people.matched + deals.matched + notes.already - updated,
      failed: errors.length,
      total: companies.read + people.read + deals.read + notes.read,
    },
  });
}

/** Gives the account's own fields their labels; a definition that is there stays as it is. */
export async function registerFields(
  { use, now }: App,
  fields: { readonly [Kind in RecordKind]?: readonly { key: string; label: string }[] },
): Promise<void> {
  const { fieldDefs } = use(columns).loadCustomColumnRegistry();
  const added: typeof fieldDefs = {};
  for (const entityType of ['company', 'contact', 'opportunity'] as const) {
    for (const { key, label } of fields[entityType] ?? []) {
      const place = `${entityType}:${key}`;
      if (key && !Object.hasOwn(fieldDefs, place))
        added[place] = { key, entityType, label, source, updatedAt: new Date(now()).toISOString() };
    }
  }
  if (Object.keys(added).length) await use(columns).saveCustomColumnRegistry({ fieldDefs: { ...fieldDefs, ...added } });
}

/** A note is known by its record and its id in Pipeline CRM. */
async function makeAddNote({ store, use }: App): Promise<Dependencies['addNote']> {
  const fields = ['entityId', 'pipelineCrmNoteId'] as const;
  await store.findLiteWarm('note', fields);
  const known = new Set(store.findLite('note', fields).map(({ entityId, pipelineCrmNoteId }) => `${entityId} ${pipelineCrmNoteId}`));
  return async ({ target, text, date, author, noteId }) => {
    const key = `${target.id} ${noteId}`;
    if (known.has(key)) return false;
    known.add(key);
    const note = { text, ...(date && { date }), author, source: 'Pipeline CRM', imported: true, pipelineCrmNoteId: noteId };
    if (!(await use(notes).addNoteToEntity(target.type, target.id, note))) throw new Error('the note could not be filed');
    return true;
  };
}
