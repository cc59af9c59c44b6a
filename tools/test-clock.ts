// Tests always start at the same time of the same day. To try another moment:
//   NOW=2027-03-28T00:30 npx vitest run events/
const ahead = new Date(process.env['NOW'] ?? '2026-11-11T10:00').getTime() - Date.now();

globalThis.Date = new Proxy(Date, {
  // Without `new`, `Date()` returns the current time as text.
  apply: (RealDate) => new RealDate(RealDate.now() + ahead).toString(),
  construct: (RealDate, given: [number], asked) =>
    Reflect.construct(RealDate, given.length ? given : [RealDate.now() + ahead], asked) as Date,
  get: (RealDate, name, asked) =>
    name === 'now' ? () => RealDate.now() + ahead : (Reflect.get(RealDate, name, asked) as unknown),
});

// Makes this file a module, so that its names aren't global.
export {};
