/** The subjects of mails about an appointment. */
export const _CM_APPT_RE: RegExp = /\b(?:appointment|reservation|booking|check-?in)\b|reschedule/i;
