export {};
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    psiBackend: 'api' | 'local' | 'auto';
    psiApiKey: string;
    /** 0 for never. */
    psiAutoRefreshDays: number;
    psiConcurrency: number;
  }
}
