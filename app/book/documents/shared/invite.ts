export interface Invite {
  uid: string;
  /** In upper case, as are `status` and `partstat`. */
  method: string;
  summary: string;
  location: string;
  organizer: string;
  status: string;
  sequence: number;
  allDay: boolean;
  startsAt: string;
  /** Empty when the invitation names no end. */
  endsAt: string;
  attendees: { email: string; name: string; partstat: string }[];
}
