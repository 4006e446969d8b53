declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The day on which the fiscal year begins. */
    fiscalStartMonth: number;
    fiscalStartDay: number;
  }
}
export {};
