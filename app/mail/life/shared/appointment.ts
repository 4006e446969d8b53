import { rawLines } from '#core/shared/raw-lines.ts';

/** The subjects of mails about an appointment, also in German, French, Dutch and Danish. */
export const _CM_APPT_RE: RegExp = new RegExp(
  rawLines`
    \b(?:appointment|reservation|booking|check-?in)\b|reschedule|
    (?<!\p{L})(?:termin(?:bestätigung|erinnerung)?|buchungsbestätigung|reservierung|rendez-vous|réservation|afspraak(?:bevestiging)?|boeking|reservering|tidsbestilling)(?!\p{L})
  `,
  'iu',
);
