// Tests always start at the same time of the same day. To try another moment:
//   NOW=2027-03-28T00:30 npx vitest run events/
const RealDate = Date;
const startOfTests = new RealDate(process.env['NOW'] ?? '2026-11-11T10:00').getTime();
const difference = startOfTests - RealDate.now();
const currentTestTime = () => RealDate.now() + difference;

globalThis.Date = new Proxy(RealDate, {
  // Without `new`, `Date()` returns the current time as text.
  apply: () => new RealDate(currentTestTime()).toString(),
  construct: (_, args: [number], newTarget) => {
    const argsOrNow = args.length ? args : [currentTestTime()];
    return Reflect.construct(RealDate, argsOrNow, newTarget) as Date;
  },
  get: (_, property, receiver) =>
    property === 'now' ? currentTestTime : (Reflect.get(RealDate, property, receiver) as unknown),
});

// Makes this file a module, so that its names aren't global.
export {};
