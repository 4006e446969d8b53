import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const RECRUITING: Pack = makePack({
  id: 'recruiting',
  label: 'Recruiting',
  icon: 'useradd',
  tagline: 'Openings, candidates and who met whom',
  description:
    'For recruiters and search firms: each opening with its candidates, interviews and placements, beside the clients who pay for them.',
  usesBuiltIn: ['company', 'contact'],
  roles: ['Recruiter', 'Sourcer', 'Search consultant', 'Talent manager'],
  clips: [
    { key: 'rec-candidate', label: 'Add to a candidate', icon: 'user', types: ['candidate'], field: 'summary', title: 'Which candidate?' },
  ],
  start: {
    subtitle: 'A candidate, an opening, or what you want done.',
    find: { title: 'Find someone', sub: 'A person and their summary' },
    company: { title: 'Open a client', sub: 'Who is there and whom they look for' },
    lists: [
      { icon: 'briefcase', title: 'Open positions', sub: 'Whom your clients look for', ask: 'openings' },
      { icon: 'users', title: 'Candidates', sub: 'Who may fit, and where they stand', ask: 'candidates' },
    ],
    samples: ['My day', 'candidates', 'openings'],
    hints: { client: 'company', clients: 'company', job: 'job_opening', jobs: 'job_opening' },
  },
  types: [
    {
      type: 'job_opening',
      called: ['Openings', 'Opening'],
      icon: 'briefcase',
      description: 'A position that a client wants filled',
      hero: ['status', 'salaryTo', 'targetDate'],
      groups: {
        Position: { client: 'ref:company', hiringManager: 'ref:contact', department: '', location: '', workMode: 'pill', status: 'pill' },
        Terms: {
          salaryFrom: 'currency',
          salaryTo: 'currency',
          fee: 'percent',
          openedDate: 'date',
          targetDate: 'date',
          headcount: 'number',
        },
        About: { mustHaves: '', description: '' },
      },
    },
    {
      type: 'candidate',
      called: ['Candidates', 'Candidate'],
      icon: 'user',
      description: 'Who could do the work, and what they want',
      hero: ['status', 'currentTitle', 'expectedSalary', 'availableFrom'],
      groups: {
        Person: { email: 'email', phone: 'phone', location: '', linkedinUrl: 'url', source: 'pill' },
        Work: { currentTitle: '', currentCompany: '', yearsExperience: 'number', skills: '' },
        Wishes: { status: 'pill', expectedSalary: 'currency', availableFrom: 'date', noticeDays: 'number' },
        About: { summary: '' },
      },
    },
    {
      type: 'submission',
      called: ['Submissions', 'Submission'],
      icon: 'send',
      description: 'A candidate put forward for an opening, and the answer',
      hero: ['stage', 'submittedDate'],
      groups: {
        Submission: { candidate: 'ref:candidate', opening: 'ref:job_opening', stage: 'pill', submittedDate: 'date', answeredDate: 'date' },
        Answer: { feedbackNotes: '' },
      },
    },
    {
      type: 'interview',
      called: ['Interviews', 'Interview'],
      icon: 'message',
      description: 'Who met whom, and what they thought',
      hero: ['outcome', 'interviewDate'],
      groups: {
        Interview: {
          candidate: 'ref:candidate',
          opening: 'ref:job_opening',
          interviewer: 'ref:contact',
          interviewDate: 'date',
          round: 'pill',
          outcome: 'pill',
        },
        Feedback: { feedbackNotes: '' },
      },
    },
    {
      type: 'placement',
      called: ['Placements', 'Placement'],
      icon: 'handshake',
      description: 'A hire: the start, the fee and the guarantee',
      hero: ['status', 'feeAmount', 'startDate'],
      groups: {
        Placement: { candidate: 'ref:candidate', opening: 'ref:job_opening', status: 'pill', startDate: 'date', guaranteeEnds: 'date' },
        Money: { salary: 'currency', feeAmount: 'currency', invoicedDate: 'date', paidDate: 'date' },
      },
    },
  ],
  prompts: [
    {
      name: 'Present a candidate',
      prompt:
        'Write half a page that presents the candidate to {{contact}}: why they fit the must-haves, one thing to ask them, what they expect and when they could start. Leave out age, family and health.',
    },
    {
      name: 'First message to a candidate',
      prompt:
        'Write a first message of at most 90 words for somebody whose present work fits the opening at {{company}}. Say why them, what is good about the position, and ask for fifteen minutes.',
      showOnContact: false,
    },
  ],
  sample: {
    job_opening: [
      {
        name: 'Warehouse lead, Cedar Bend',
        department: 'Operations',
        location: 'Cedar Bend',
        workMode: 'On site',
        status: 'Open',
        salaryFrom: 62000,
        salaryTo: 74000,
        fee: 20,
        headcount: 1,
        mustHaves: 'Three years of leading a shift; a forklift license.',
      },
    ],
    candidate: [
      {
        name: 'Ines Halloran',
        currentTitle: 'Shift lead',
        currentCompany: 'Brackenfold Foods',
        yearsExperience: 6,
        status: 'Interviewing',
        expectedSalary: 70000,
        noticeDays: 30,
      },
    ],
    submission: [
      {
        name: 'Ines Halloran for the warehouse lead',
        candidate: 'Ines Halloran',
        opening: 'Warehouse lead, Cedar Bend',
        stage: 'First interview',
      },
    ],
    interview: [
      {
        name: 'Ines Halloran, first round',
        candidate: 'Ines Halloran',
        opening: 'Warehouse lead, Cedar Bend',
        round: 'First',
        outcome: 'Go on',
      },
    ],
  },
});
