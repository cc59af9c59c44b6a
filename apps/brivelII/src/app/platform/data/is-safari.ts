const { userAgent } = navigator;

/** Whether the browser uses Safari's engine, as all browsers on an iPhone do. */
export const isSafari =
  /iP(hone|ad|od)/.test(userAgent) || (/Safari/.test(userAgent) && !/Chrom(e|ium)|Android/.test(userAgent));
