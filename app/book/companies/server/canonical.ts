import { isDeepStrictEqual } from 'node:util';
import { isPresent, takeOlderNames, type OlderNames } from '#core/server/older-names.ts';
import { domOf } from '#core/shared/domain.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { managersIn, ownTeam, type OwnMember } from '../shared/own-team.ts';
import { placeInAddress } from '../shared/whole-address.ts';
import { isAbroad } from '#insight/maps/shared/location.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';

const olderNames: OlderNames = {
  companyName: ['name'],
  companyUrl: ['url', 'website', 'companyWebsite'],
  companyPhone: ['phone'],
  companyAddress: ['address', 'street', 'companyStreet'],
  companyCity: ['city'],
  companyState: ['state'],
  companyZip: ['zip'],
  companyCountry: ['country'],
  companyLinkedinUrl: ['linkedinUrl', 'linkedin_url'],
  companyRevenue: ['revenue'],
  companyEmployees: ['employees', 'Employee Range'],
  companyIndustry: ['industry'],
  companyDescription: ['description'],
};

/** Gives an account the fields the app shows, whatever wrote it; its two names never differ. Changes it in place. */
export function _canonicalizeCompany(company: AnyRecord, previous?: AnyRecord): AnyRecord {
  takeOlderNames(company, previous, olderNames);
  // The same site written in another way is a copy too.
  if (!isPresent(company.companyUrl) && isPresent(previous?.companyUrl) && domOf(company.url) === domOf(previous?.companyUrl))
    company.url = '';
  if (isPresent(company.companyName)) company.name = company.companyName = String(company.companyName).trim();
  takePlaceFromAddress(company, previous);
  if (isPresent(company.companyState)) {
    const state = String(company.companyState).trim();
    // In Italy MI is Milan.
    company.companyState = (isAbroad(String(company.companyCountry ?? '').trim()) ? undefined : stateName(state)) ?? state;
  }
  partTownFromZip(company, previous);
  keepOneOwner(company, previous);
  return company;
}

/** An address that was written anew tells the town, too. */
function takePlaceFromAddress(company: AnyRecord, previous?: AnyRecord): void {
  const place = company.companyAddress === previous?.companyAddress ? undefined : placeInAddress(company);
  // What came in a field of its own is the surer one.
  for (const [field, value] of Object.entries(place ?? {}))
    if ((company[field] ?? '') === (previous?.[field] ?? '')) company[field] = value;
}

/** "80331 München", "CH-8001 Zürich", "1012 AB Amsterdam", "211 20 Malmö": lists abroad have both in one column. */
const zipAndTown = /^((?:[A-Z]{1,2}-)?\d[\d -]*\d(?: [A-Z]{2}(?= ))?)[ ,]+(\p{L}[\p{L}.'’-]{2}.*)$/u;

function partTownFromZip(company: AnyRecord, previous?: AnyRecord): void {
  const [, zip, town] = zipAndTown.exec(String(company.companyZip ?? '').trim()) ?? [];
  if (!zip) return;
  company.companyZip = zip;
  const hasMoved = zip !== previous?.companyZip && company.companyCity === previous?.companyCity;
  // A town that came in a field of its own is the surer one.
  if (hasMoved || !isPresent(company.companyCity)) company.companyCity = town;
}

const ofPartners: OlderNames = { name: ['companyName'], url: ['website', 'companyUrl'], phone: ['companyPhone'] };

/** A partner that was an account has its name, site and phone under the names of accounts too: they never differ. Changes it in place. */
export function _canonicalizePartner(partner: AnyRecord, previous?: AnyRecord): void {
  takeOlderNames(partner, previous, ofPartners);
  if (isPresent(partner.url)) partner['website'] ??= '';
  for (const [field, copies] of Object.entries(ofPartners))
    for (const copy of copies) if (partner[copy] !== undefined) partner[copy] = partner[field] ?? '';
}

/** An account's owner is its account manager, `nam`, to assistants, phones and lists of old: what was typed anew holds for both. */
function keepOneOwner(company: AnyRecord, previous?: AnyRecord): void {
  const isTyped = (field: string): boolean => (company[field] ?? '') !== (previous?.[field] ?? '');
  if (isTyped('nam') && !isTyped('accountOwner')) company['accountOwner'] = managersIn(String(company['nam'] ?? '').trim())[0] ?? '';
  else if (isTyped('accountOwner') && !isTyped('nam') && company['nam'] !== undefined) company['nam'] = company['accountOwner'];
  const isText = typeof company['accountTeam'] === 'string' && company['accountTeam'] !== '';
  if (isText) company['accountTeam'] = ownTeam(company['accountTeam']);
  const isOther = isTyped('accountOwner') && isDeepStrictEqual(company['accountTeam'], previous?.['accountTeam']);
  const team: unknown = company['accountTeam'] || [];
  if (Array.isArray(team) && (isText || isOther)) putOwnerOnTeam(company, team);
}

/** Whoever takes over an account works on it, too: lists show its team. */
function putOwnerOnTeam(company: AnyRecord, before: readonly OwnMember[]): void {
  const owner = String(company['accountOwner'] ?? '').toLowerCase();
  const isTheOwner = ({ name, email }: OwnMember): boolean => owner !== '' && [name, email].some((one) => one?.toLowerCase() === owner);
  const team = before.map(({ isOwner: _was, ...one }) => (isTheOwner(one) ? { ...one, isOwner: true } : one));
  const known = team.find(isTheOwner);
  // Typed in small letters or as an address, it is still the person on the team.
  for (const field of ['accountOwner', 'nam'])
    if (known?.name && String(company[field] ?? '').toLowerCase() === owner) company[field] = known.name;
  if (owner && !known) team.push({ name: String(company['accountOwner']), isOwner: true });
  // From whom an account is taken back, and who worked on it alone, works on it no more.
  const isTakenBack = !owner && before.length === 1 && before[0]?.isOwner;
  if (team.length) company['accountTeam'] = isTakenBack ? [] : team;
}
