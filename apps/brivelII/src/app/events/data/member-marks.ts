import { personMarks, personMarksOf } from '@app/shared/data/person-marks';
import type { EventUser } from '@common/wire/events';

/** What managers see beside a name, and with which icon. */
export const memberMarks = {
  participation: 'ribbon-outline',
  checkedIn: 'location-outline',
  ...personMarks,
  confirmed: 'checkmark-done',
} as const;

export type MemberMark = keyof typeof memberMarks;

interface Seen {
  /** A row of the team sheet. */
  selectedTeam: boolean;
  /** The sport's governing body has to know of its players. */
  asksConsent: boolean;
  isCheckedIn: boolean;
}

export function marksOf({ contact, acknowledgedSelection }: EventUser, seen: Seen): MemberMark[] {
  const known = new Set<MemberMark>(contact ? personMarksOf(contact) : []);
  if (!seen.selectedTeam) {
    known.delete('unpublished');
  }
  const has: Partial<Record<MemberMark, boolean>> = {
    participation: seen.asksConsent && contact?.brivelSettings?.ehParticipation,
    checkedIn: seen.isCheckedIn,
    confirmed: seen.selectedTeam && (acknowledgedSelection ?? -1) > 0,
  };
  return (Object.keys(memberMarks) as MemberMark[]).filter((mark) => has[mark] || known.has(mark));
}
