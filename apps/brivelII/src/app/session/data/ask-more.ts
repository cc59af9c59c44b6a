// The code is there, and nothing else on its way. What isn't connected by now would only be in the way, and
// what can't be fetched comes when somebody opens it.
if (globalThis.ahead) {
  globalThis.ahead.askMore().catch(() => undefined);
} else {
  globalThis.ahead = null;
}

export {};
