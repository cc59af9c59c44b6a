import { personMarks, personMarksOf } from '@app/shared/data/person-marks';
import type { EventUser } from '@common/wire/events';

/** The marks that managers see beside a name, with their icons. */
export const memberMarks = {
  participation: 'ribbon-outline',
  checkedIn: 'location-outline',
  ...personMarks,
  confirmed: 'checkmark-done',
} as const;

export type MemberMark = keyof typeof memberMarks;

interface MarkConditions {
  /** Whether the row is part of the team sheet. */
  selectedTeam: boolean;
  /** Whether the hockey association asks the club's members for their consent. */
  asksConsent: boolean;
  isCheckedIn: boolean;
}

export function memberMarksOf(
  { contact, acknowledgedSelection }: EventUser,
  seen: MarkConditions,
): MemberMark[] {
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
