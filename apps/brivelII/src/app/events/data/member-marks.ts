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
  conditions: MarkConditions,
): MemberMark[] {
  const marks = new Set<MemberMark>(contact ? personMarksOf(contact) : []);
  if (!conditions.selectedTeam) {
    marks.delete('unpublished');
  }
  if (conditions.asksConsent && contact?.brivelSettings?.ehParticipation) {
    marks.add('participation');
  }
  if (conditions.isCheckedIn) {
    marks.add('checkedIn');
  }
  const hasConfirmed = (acknowledgedSelection ?? -1) > 0;
  if (conditions.selectedTeam && hasConfirmed) {
    marks.add('confirmed');
  }
  const allMarksInOrder = Object.keys(memberMarks) as MemberMark[];
  return allMarksInOrder.filter((mark) => marks.has(mark));
}
