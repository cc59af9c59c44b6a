/** What the menu of an event's invited people offers. */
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
