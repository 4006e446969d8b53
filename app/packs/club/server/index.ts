import { z } from 'zod';
import { inUsualMode } from '#core/server/caller-mark.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import {
  addRacers,
  assignPayment,
  changeEntry,
  duesBoard,
  mailGroups,
  makePractices,
  markPaid,
  memberDues,
  racers,
  rollCall,
  saveRollCall,
  seriesPlan,
  syncGroups,
  venmoScan,
} from '../shared/club.ts';
import { CLUB } from './club-pack-def.ts';
import { followCalendar, followDues, readBoard, readMemberDues } from './dues.ts';
import { followDropped, followMember, recordPayment, scanVenmo, settlePayment } from './payments.ts';
import { syncGroupLists, readGroups } from './groups.ts';
import { followFamily } from './records.ts';
import { enterRacers, seriesGenerate, rollCallSave, entryPatch, followSeries, planSeries, readRacers, readRollCall } from './practices.ts';
import { followTitle } from './titles.ts';

const quarterHourMs = 15 * 60_000;
const id = z.string();
const text = z.string().optional();
const ids = z.array(z.string()).optional();

export const club: ServerFeature = {
  verticalPacks: [CLUB],
  ownSideFields: { club_member: ['medicalNotes', 'emergencyPhone', 'venmoName'] },
  tables: { indexed: { practice: ['series'], race_entry: ['race'], dues_payment: ['memberId'] } },
  beforeWrite(incoming, { store }) {
    followMember(incoming, store);
    followTitle(incoming);
  },
  onWrite: (write, app) =>
    Promise.all([followDues(app, write), followFamily(app, write), followDropped(app, write), followSeries(app, write)]),
  start: (app) => app.every('dues of a season that begins', quarterHourMs, followCalendar(app)),
  routes: [
    answer(memberDues, { id }, (sent, app) => readMemberDues(app, sent.id)),
    answer(duesBoard, { id }, (sent, app) => readBoard(app, sent.id)),
    answer(markPaid, { memberId: id, amount: text, method: text, date: text, note: text, payer: text }, (sent, app) =>
      recordPayment(app, sent),
    ),
    answer(venmoScan, {}, (_, app) => inUsualMode(() => scanVenmo(app))),
    answer(assignPayment, { paymentId: id, memberIds: ids, notDues: z.boolean().optional() }, (sent, app) => settlePayment(app, sent)),
    answer(seriesPlan, { id }, (sent, app) => planSeries(app, sent.id)),
    answer(makePractices, { id }, (sent, app) => seriesGenerate(app, sent.id)),
    answer(rollCall, { id }, (sent, app) => readRollCall(app, sent.id)),
    answer(saveRollCall, { id, status: text, attended: ids }, (sent, app) => rollCallSave(app, sent)),
    answer(racers, { id }, (sent, app) => readRacers(app, sent.id)),
    answer(addRacers, { id, memberIds: ids }, (sent, app) => enterRacers(app, sent.id, sent.memberIds)),
    answer(changeEntry, { id, patch: z.record(z.string(), z.unknown()).catch({}) }, (sent, app) => entryPatch(app, sent.id, sent.patch)),
    answer(mailGroups, { seasonId: text }, ({ seasonId }, app) => readGroups(app, seasonId)),
    answer(syncGroups, { seasonId: text }, ({ seasonId }, app) => syncGroupLists(app, seasonId)),
  ],
};
