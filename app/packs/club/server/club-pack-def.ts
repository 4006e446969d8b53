import { makePack } from '#packs/registry/shared/make-pack.ts';
import type { Pack } from '#packs/registry/shared/pack.ts';

const yesNo = 'pill';

export const CLUB: Pack = makePack({
  id: 'club',
  label: 'Club or team',
  icon: 'bike',
  tagline: 'Members, dues, practices, roll call and races',
  description:
    'The records office of a club or team: who belongs to it and who has paid, practices that make themselves, roll call on a phone, race entries, and mail lists of the families.',
  usesBuiltIn: ['contact'],
  roles: ['Club president', 'Treasurer', 'Head coach', 'Team manager'],
  hides: ['opportunities', 'deal_rating'],
  start: {
    subtitle: 'A member, a race, or what you want done.',
    find: { title: 'Find a member', sub: 'Their group and their dues' },
    lists: [
      { icon: 'users', title: 'Members', sub: 'Who belongs to the club', ask: 'members' },
      { icon: 'calendar', title: 'Practices', sub: 'Who trains when', ask: 'practices' },
    ],
    samples: ['My day', 'members', 'races'],
    hints: { athlete: 'club_member', athletes: 'club_member' },
    howto: [],
  },
  types: [
    {
      type: 'club_member',
      called: ['Members', 'Member'],
      icon: 'users',
      description: 'Riders, coaches and volunteers',
      hero: ['role', 'group', 'duesStatus'],
      groups: {
        Member: { role: 'pill', group: 'pill', status: 'pill', season: 'ref:club_season', birthYear: '' },
        'Who is written to': { contact: 'ref:contact', emergencyPhone: 'phone', medicalNotes: '' },
        Dues: { duesStatus: 'pill', duesPaid: 'currency', duesPaidDate: 'date', duesAmount: 'currency', duesWaived: yesNo, venmoName: '' },
        Racing: { racer: yesNo, category: 'pill', licenseNumber: '' },
      },
    },
    {
      type: 'club_season',
      called: ['Seasons', 'Season'],
      icon: 'calendar',
      description: 'A year or half-year with its dues',
      hero: ['status', 'duesAmount', 'duesDue'],
      groups: {
        Season: { startDate: 'date', endDate: 'date', status: 'pill' },
        Dues: { duesAmount: 'currency', duesDue: 'date', venmoHandle: '' },
      },
    },
    {
      type: 'dues_payment',
      called: ['Payments', 'Payment'],
      icon: 'wallet',
      description: 'Who paid, for whom',
      hero: ['amount', 'status', 'paidDate'],
      groups: {
        Payment: { payer: '', amount: 'currency', paidDate: 'date', method: 'pill', status: 'pill' },
        For: { member: 'ref:club_member', season: 'ref:club_season' },
        Note: { paymentNote: '' },
      },
    },
    {
      type: 'practice_series',
      called: ['Practice times', 'Practice time'],
      icon: 'refresh',
      description: 'The standing days of a group; its practices are made from it',
      hero: ['days', 'startTime', 'group'],
      groups: {
        When: { days: '', startTime: '', endTime: '', startDate: 'date', endDate: 'date', skipDates: '' },
        Where: { location: '', group: 'pill', coach: 'ref:club_member', capacity: 'number' },
      },
    },
    {
      type: 'practice',
      called: ['Practices', 'Practice'],
      icon: 'bike',
      description: 'One day, with its roll call',
      hero: ['practiceDate', 'status', 'attendanceCount'],
      groups: {
        Practice: { practiceDate: 'date', startTime: '', endTime: '', location: '', status: 'pill' },
        Who: { series: 'ref:practice_series', group: 'pill', coach: '', capacity: 'number', attendanceCount: 'number' },
      },
    },
    {
      type: 'race',
      called: ['Races', 'Race'],
      icon: 'trophy',
      description: 'Where the team starts, and until when to register',
      hero: ['raceDate', 'registrationDeadline'],
      groups: {
        Race: { raceDate: 'date', location: '', registrationDeadline: 'date', registrationUrl: 'url', entryFee: 'currency' },
        About: { description: '' },
      },
    },
    {
      type: 'race_entry',
      called: ['Race entries', 'Race entry'],
      icon: 'flag',
      description: 'One member in one race',
      hero: ['place', 'raceTime'],
      groups: {
        Entry: { member: 'ref:club_member', race: 'ref:race', category: 'pill', registered: yesNo, feePaid: yesNo },
        Result: { place: '', raceTime: '' },
      },
    },
  ],
  pageLayouts: {
    club_season: [
      { type: 'club_dues', enabled: true, w: 8, h: 7 },
      { type: 'club_groups', enabled: true, w: 4, h: 4 },
      { type: 'entity_details', enabled: true, w: 4, h: 3 },
    ],
    club_member: [
      { type: 'entity_details', enabled: true, w: 6, h: 5 },
      { type: 'club_member_dues', enabled: true, w: 6, h: 4 },
      { type: 'related_records', enabled: true, w: 6, h: 3 },
      { type: 'notes', enabled: true, w: 6, h: 3 },
    ],
    practice_series: [
      { type: 'club_series', enabled: true, w: 6, h: 5 },
      { type: 'entity_details', enabled: true, w: 6, h: 5 },
    ],
    practice: [
      { type: 'club_roll', enabled: true, w: 8, h: 7 },
      { type: 'entity_details', enabled: true, w: 4, h: 4 },
      { type: 'notes', enabled: true, w: 4, h: 3 },
    ],
    race: [
      { type: 'club_racers', enabled: true, w: 8, h: 6 },
      { type: 'entity_details', enabled: true, w: 4, h: 4 },
    ],
  },
  // From a parent to the children.
  addedPages: { contact: { id: 'pg_club', label: 'Club', cards: { related_records: [1, 1, 8, 6] } } },
  prompts: [
    {
      name: 'Practice is cancelled',
      prompt: 'Write three friendly sentences to the families: today’s practice is cancelled, why, and when the next one is.',
    },
    {
      name: 'Reminder of dues',
      prompt:
        'Write a short, kind reminder that the season’s dues are still open: the sum, how to pay by Venmo, and whom to write to if it is difficult right now.',
    },
  ],
  sample: {
    contact: [
      { name: 'Dana Okafor', firstName: 'Dana', lastName: 'Okafor', email: 'dana@okafor.example' },
      { name: 'Nils Lindgren', firstName: 'Nils', lastName: 'Lindgren', email: 'nils@lindgren.example' },
      { name: 'Ines Halloran', firstName: 'Ines', lastName: 'Halloran', email: 'ines@halloran.example' },
    ],
    club_season: [{ name: 'Spring season', status: 'Active', duesAmount: 150, duesDue: 'today+20', venmoHandle: '@cedar-bend-riders' }],
    club_member: [
      {
        name: 'Mara Okafor',
        contact: 'Dana Okafor',
        role: 'Youth rider',
        group: 'Devo',
        status: 'Active',
        season: 'Spring season',
        racer: 'Yes',
        category: 'Girls 12–14',
      },
      {
        name: 'Theo Lindgren',
        contact: 'Nils Lindgren',
        role: 'Youth rider',
        group: 'Devo',
        status: 'Active',
        season: 'Spring season',
        racer: 'No',
      },
      {
        name: 'Ines Halloran',
        contact: 'Ines Halloran',
        role: 'Adult rider',
        group: 'Masters',
        status: 'Active',
        season: 'Spring season',
        racer: 'Yes',
        category: 'Women 40+',
      },
      { name: 'Coach Petra Vance', role: 'Coach', group: 'Devo', status: 'Active', season: 'Spring season', duesWaived: 'Yes' },
    ],
    practice_series: [
      {
        name: 'Devo skills',
        days: 'Tue, Thu',
        startTime: '5:30 PM',
        endTime: '7:00 PM',
        location: 'Mill Pond trailhead',
        group: 'Devo',
        coach: 'Coach Petra Vance',
        capacity: 12,
      },
    ],
    race: [{ name: 'Larch Hill Classic', raceDate: 'today+27', registrationDeadline: 'today+13', location: 'Larch Hill', entryFee: 35 }],
  },
});
