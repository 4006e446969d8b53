import { isProtected } from '#book/records/shared/columns.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import type { Fields } from '#book/records/shared/first-text.ts';

const lockedKeys = /^(cardid|createdat|updatedat|entitytype|entityid|links|stagehistory|syncedfrominstall)$/;
/** The app sets it itself, and nobody ever types it. An ID or a Vertical, in these capitals, is the user's. */
export function _zvFieldLocked(key: string): boolean {
  return isProtected(key) || lockedKeys.test(key.toLowerCase());
}

const ofTracking = ['emailopened', 'emailclicked', 'lastemailopenat', 'lastemailclickat'];
const ofAccount = [
  'count',
  'contactscount',
  'emailed',
  'lastemailed',
  'lastactivityat',
  'lastinat',
  'rowtype',
  'notessummary',
  'customeroverride',
  'space',
  'inboxgroup',
  'ownedproducts',
  ...ofTracking,
];
/** Worked out by the app from other fields, per type. */
const DERIVED: { readonly [type: string]: readonly string[] } = {
  company: ofAccount,
  partner: ofAccount,
  contact: [
    ...ofTracking,
    'currentsequence',
    'sequence',
    'insequence',
    'openopp',
    'leadscore',
    'leadcreatedat',
    'convertedat',
    'pastclientby',
    'partnername',
  ],
  lead: [
    ...ofTracking,
    'converted',
    'convertedat',
    'convertedto',
    'leadcreatedat',
    'leadletter',
    'eventregid',
    'checkinmark',
    'registered',
  ],
  list: ['listkind', 'source'],
  transcript: ['durationms'],
  property: ['hvmonthly', 'hvmonthlyfor', 'hvqueuedmonth', 'hvqueuedfor'],
  opportunity: ['dealscore', 'dealgrade', 'forecastcategory', 'closereason', 'closedday', 'oppcreated', 'lossreason'],
};
/** Names as only the app's own code writes them: a field of the user's is a `member_id`, or a "Reason why". */
const ownId = /^[a-z][a-zA-Z\d]*Id$/;
const ownVerdict = /^[a-z][a-zA-Z\d]*(?:Confidence|Why|Auto)$/;
/** The shape of an id that was made: a prefix and digits, or a long run of both. */
const ID_VAL = /^[a-z]+[-_](?=[a-z-]*\d)[\da-z-]+$|^[\da-f]{8,}([-:][\da-f]{4,})*$|^\d{6,}$/i;
/** An id tells a reader nothing. */
export const isMadeId = (value: unknown): boolean => typeof value === 'string' && ID_VAL.test(value);
const stamps = /(tried|rated|entered|synced|analyzed|checked|seen|fetched|hot)at$/;
const verdicts = ['Why', 'Confidence', 'Auto'];

/** A list that was made from a view bears that in its kind, in a word that is for the app alone. */
export const isListMark = (key: string, { kind, colFilters: filters }: Fields): boolean =>
  key === 'kind' && kind === 'rules' && filters !== undefined;

/** Whether the app keeps a field for itself; the others are there for a person to read. */
export function isSystemField(type: string, key: string, record: Fields): boolean {
  const name = key.toLowerCase();
  const value = String(record[key] ?? '');
  return (
    _zvFieldLocked(key) ||
    isListMark(key, record) ||
    /^(created|updated|modified|deleted)by|installid$|^(teamsyncoff|evbaked|lighthouse(score|summary)?)$/.test(name) ||
    /^(company|(primary)?contact|hubspot|sf|pipelinecrm)id$|token$/.test(name) ||
    ((ownId.test(key) || (type === 'lead' && key === 'ref')) && ID_VAL.test(value)) ||
    /^inst_[\da-f]{6,}$/.test(value) ||
    DERIVED[type]?.includes(name) === true ||
    ownVerdict.test(key) ||
    verdicts.some((ending) => Object.hasOwn(record, key + ending)) ||
    (isAccount(type) && name.startsWith('icp')) ||
    (type === 'opportunity' && key.endsWith('At')) ||
    stamps.test(name)
  );
}
