/** The path of the websocket. Requests that are too long for it are posted here, and get the same reply. */
export const socketPath = '/servlet/chat';

/** Requests with more characters than this are posted instead of using the websocket. */
export const MAX_FRAME_LENGTH = 8100;

/**
 * The sub-protocols for opening the websocket. They prove who the person is. The hash isn't in the address, because
 * addresses are logged.
 */
export const socketProtocols = (userHash: string) => [
  'brivel',
  ...(/^\w+$/.test(userHash) ? [`hash.${userHash}`] : []),
];

/** The server's message to a device on which the person has been signed out. They may have done that on another device. */
export const SIGNED_OUT_MESSAGE = 'Please sign in again';

/** The server's message to somebody who has been removed from the club. */
export const NOT_A_MEMBER_MESSAGE = 'You are not a member of this club';

/** The code with which the server closes a websocket if it can't serve it at the moment. */
export const CLOSED_BY_SERVER_CODE = 4501;
