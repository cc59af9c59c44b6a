import type { EventUser } from '@common/wire/events';

/** What managers see beside a name, and with which icon. */
export const memberMarks = {
  participation: 'ribbon-outline',
  checkedIn: 'location-outline',
  firstAider: 'medkit-outline',
  medical: 'bandage-outline',
  noPhotos: 'camera-outline',
  unpublished: 'globe-outline',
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
  const { isFirstAider, hasMedicalData, photoPermission, publicationConsent } = contact?.address ?? {};
  const has: Record<MemberMark, boolean | undefined> = {
    participation: seen.asksConsent && contact?.brivelSettings?.ehParticipation,
    checkedIn: seen.isCheckedIn,
    firstAider: isFirstAider,
    medical: hasMedicalData,
    noPhotos: photoPermission === false,
    unpublished: seen.selectedTeam && publicationConsent === false,
    confirmed: seen.selectedTeam && (acknowledgedSelection ?? -1) > 0,
  };
  return (Object.keys(memberMarks) as MemberMark[]).filter((mark) => has[mark]);
}
