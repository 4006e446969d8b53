import { appointmentAbroad } from '#mail/filing/shared/commerce.ts';

/** The subjects of mails about an appointment. */
export const _CM_APPT_RE: RegExp = new RegExp(`\\b(?:appointment|reservation|booking|check-?in)\\b|reschedule|${appointmentAbroad}`, 'iu');
