// The code is there, and nothing else on its way. What isn't connected by now would only be in the way.
if (globalThis.ahead) void globalThis.ahead.askMore();
else globalThis.ahead = null;

export {};
