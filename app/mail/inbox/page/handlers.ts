export * from './conversation/handlers.ts';
export * from './rail/handlers.ts';
export * from './reader/handlers.ts';
export * from './reply/handlers.ts';
export * from './actions/handlers.ts';
export * from './lists/handlers.ts';
export * from './mailboxes/handlers.ts';
export * from './mailboxes/trusted-senders.ts';
