/** Where the websocket is, and where requests too long for it are posted; their answer is the same frame. */
export const socketPath = '/servlet/chat';

/** A request whose JSON text has more characters is posted. */
export const longestFrame = 8100;

/**
 * The sub-protocols to open the websocket with. They prove who it is: addresses get logged, so the hash may not
 * stand there. A connection that proved nobody gets no pushes until a request on it does.
 */
export const socketProtocols = (userHash: string) => [
  'brivel',
  ...(/^\w+$/.test(userHash) ? [`hash.${userHash}`] : []),
];

/** The server's words for a device whose sign-in has ended, on whatever device that was done. */
export const signedOutWords = 'Please sign in again';

/** The same for who was taken out of the club of the request. */
export const strangerWords = 'You are not a member of this club';

/** The code with which a server closes a websocket that it can't serve now. */
export const closedByServer = 4501;
