import { areaState } from '../../area-state';

// In the demo, Noor Haddad objects to her monthly statement, and has written the same to the treasurer in a chat. The
// chat needs only these two values, and not the statement with its invoices.

export const disputedStatementIdOf = areaState((world) => world.nextId('autoPayStatement'));
export const DISPUTE_MESSAGE = 'I only have one hoodie, and it was a present. Could you have a look?';
