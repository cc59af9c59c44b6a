// Tests begin on the same morning whenever they run, and time goes on from there. NOW=2027-03-28T00:30 plays another moment.
const ahead = new Date(process.env['NOW'] ?? '2026-11-11T10:00').getTime() - Date.now();

globalThis.Date = new Proxy(Date, {
  // Without "new", too, it says what time it is.
  apply: (RealDate) => new RealDate(RealDate.now() + ahead).toString(),
  construct: (RealDate, given: [number], asked) =>
    Reflect.construct(RealDate, given.length ? given : [RealDate.now() + ahead], asked) as Date,
  get: (RealDate, name, asked) =>
    name === 'now' ? () => RealDate.now() + ahead : (Reflect.get(RealDate, name, asked) as unknown),
});

// Without it its names would be every file's.
export {};
