export const wait = (milliseconds: number) => new Promise<void>((over) => setTimeout(over, milliseconds));
