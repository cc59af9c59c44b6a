/** The entries in the menu above an event's invited people. */
export type DetailOption =
  | 'addParticipants'
  | 'longTerm'
  | 'message'
  | 'assignAttendance'
  | 'fines'
  | 'kestro'
  | 'download'
  | 'resetInvites'
  | 'clearAvailability';
