/** The tables that the page of summaries shows; the types of its cards join them. */
export const followed: string[] = ['summary_page'];
