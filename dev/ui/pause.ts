// For loops that look again and again for what nobody tells the page.
export const pause = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));
