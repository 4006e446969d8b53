import { exchange, startTeam } from '../services/cloud/testing-team.ts';
import { publishTestZone } from '#zones/hub/server/testing.ts';
import { median, ms, timed, type Figure } from './figure.ts';

const records = 3000;

/** A colleague joins, and gets all records through the cloud, beside as many audited writes. Both installs and the cloud share this thread. */
async function firstSyncFigure(): Promise<Figure> {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  const written = await timed(async () => {
    for (let at = 1; at <= records; at += 1)
      await ann.store.put('company', {
        id: `Comp-${at}`,
        companyName: `Harbor Freight ${at}`,
        companyCity: 'Bergen',
        companyIndustry: 'Fish',
      });
  });
  const took = await timed(() => exchange(ann, ben));
  if (ben.store.count('company') < records) throw new Error('Not all records came.');
  const each = (time: number): string => `${(time / records).toFixed(2)} ms`;
  return {
    what: 'a record of a first team sync, beside an audited write that is to be sent',
    ours: each(took),
    floor: each(written),
    value: took / written,
    target: { atMost: 3 },
  };
}

/** What an open page of a zone asks every few seconds, of a zone with a month of reading, beside a question that the cloud refuses. */
async function zonePollFigure(): Promise<Figure> {
  await using team = await startTeam(['ann@quill.example']);
  const { ask, ref } = await publishTestZone(team.installs[0]);
  for (let at = 0; at < 100; at += 1) {
    await ask('roomDelta', { ref, kind: at % 4 ? 'tab' : 'comment', label: 'Pricing', text: `We read part ${at} with the plant team.` });
    // A reader may do only so much in a minute.
    team.cloud.now = (
      (now) => () =>
        now
    )(team.cloud.now() + 60_000);
  }
  const { publishedAt } = await ask('roomGet', { ref, sid: 'one' });
  const times: [number, number][] = [];
  for (let round = 0; round < 400; round += 1)
    times.push([await timed(() => ask('roomGet', { have: publishedAt, ref, sid: 'one', tab: 'Pricing' })), await timed(() => ask('none'))]);
  const [ours, floor] = [median(times.map(([poll]) => poll)), median(times.map(([, bare]) => bare))];
  return { what: 'a zone’s poll, beside a refusal', ours: ms(ours), floor: ms(floor), value: ours / floor, target: { atMost: 3 } };
}

export const teamFigures = async (): Promise<Figure[]> => [await zonePollFigure(), await firstSyncFigure()];
