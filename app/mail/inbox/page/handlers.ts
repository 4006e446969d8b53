export * from './conversation/handlers.ts';
export * from './rail/handlers.ts';
export * from './reader/handlers.ts';
export * from './reply/handlers.ts';
