import { makePack } from '../../shared/make-pack.ts';
import type { Pack } from '../../shared/pack.ts';

export const LENDING: Pack = makePack({
  id: 'lending',
  label: 'Lending',
  icon: 'landmark',
  tagline: 'Applications, conditions and closings on time',
  description:
    'For loan officers and brokers: each application with its documents, conditions and dates, and the people who send you borrowers.',
  usesBuiltIn: ['contact', 'company', 'lead'],
  roles: ['Loan officer', 'Mortgage broker', 'Loan processor', 'Underwriter'],
  clips: [
    {
      key: 'loan-condition',
      label: 'Add to a condition',
      icon: 'check',
      types: ['loan_condition'],
      field: 'description',
      title: 'Which condition?',
    },
  ],
  start: {
    subtitle: 'A borrower, a loan, or what you want done.',
    find: { title: 'Find a borrower', sub: 'Their loan and what is missing' },
    lists: [{ icon: 'dollar', title: 'Open loans', sub: 'Every loan under way and what it adds up to', ask: 'open loans' }],
    samples: ['My day', 'open loans over 500k', 'lenders'],
    hints: { client: 'contact', clients: 'contact', borrower: 'contact', borrowers: 'contact' },
  },
  types: [
    {
      type: 'loan',
      called: ['Loans', 'Loan'],
      icon: 'landmark',
      description: 'An application from the first talk to the money',
      hero: ['status', 'amount', 'closingDate', 'lockExpires'],
      groups: {
        Borrower: { borrower: 'ref:contact', coBorrower: 'ref:contact', referredBy: 'ref:contact' },
        Loan: { loanType: 'pill', purpose: 'pill', amount: 'currency', rate: 'percent', termYears: 'number', lender: 'ref:lender' },
        Property: { propertyAddress: '', purchasePrice: 'currency', downPayment: 'currency' },
        Dates: { status: 'pill', applicationDate: 'date', lockExpires: 'date', appraisalDate: 'date', closingDate: 'date' },
        About: { fileNotes: '' },
      },
    },
    {
      type: 'lender',
      called: ['Lenders', 'Lender'],
      icon: 'wallet',
      description: 'Where loans are placed, and what each asks for',
      groups: {
        Lender: { website: 'url', representative: 'ref:contact', phone: 'phone', minScore: 'number', turnaroundDays: 'number' },
        Programs: { programNotes: '' },
      },
    },
    {
      type: 'loan_condition',
      called: ['Conditions', 'Condition'],
      icon: 'check',
      description: 'What the underwriter still wants to see',
      hero: ['status', 'dueDate'],
      groups: {
        Condition: { loan: 'ref:loan', status: 'pill', waitingOn: '', requestedDate: 'date', dueDate: 'date', clearedDate: 'date' },
        About: { description: '' },
      },
    },
    {
      type: 'rate_quote',
      called: ['Rate quotes', 'Rate quote'],
      icon: 'percent',
      description: 'What was offered to whom, and until when',
      hero: ['rate', 'monthlyPayment', 'expires'],
      groups: {
        Quote: {
          loan: 'ref:loan',
          lender: 'ref:lender',
          rate: 'percent',
          points: 'number',
          monthlyPayment: 'currency',
          closingCosts: 'currency',
          quotedDate: 'date',
          expires: 'date',
        },
      },
    },
  ],
  prompts: [
    {
      name: 'Documents still missing',
      prompt:
        'Write to {{contact}} which documents are still missing for the loan, as a short list with one line each on where to find it. Ask for them by a day this week.',
    },
    {
      name: 'Weekly update to the agent',
      prompt:
        'Write a three-sentence update on the loan for the buyer’s agent: what is done, what is next, and whether the closing date stands. Name no figures of the borrower.',
    },
  ],
  sample: {
    lender: [{ name: 'Harrow Valley Bank', minScore: 660, turnaroundDays: 21, programNotes: 'Quick with self-employed borrowers.' }],
    loan: [
      {
        name: 'Okafor — 9 Larch Road',
        loanType: 'Conventional',
        purpose: 'Purchase',
        amount: 368000,
        rate: 6.1,
        termYears: 30,
        lender: 'Harrow Valley Bank',
        status: 'Processing',
        propertyAddress: '9 Larch Road, Cedar Bend',
        purchasePrice: 460000,
        downPayment: 92000,
      },
    ],
    loan_condition: [
      { name: 'Last two pay slips', loan: 'Okafor — 9 Larch Road', status: 'Open', waitingOn: 'Borrower' },
      { name: 'Proof of home insurance', loan: 'Okafor — 9 Larch Road', status: 'Open', waitingOn: 'Borrower' },
    ],
  },
});
