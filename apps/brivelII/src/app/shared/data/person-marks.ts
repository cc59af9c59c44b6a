import type { Contact } from '@common/wire/contacts';

/** The icons for important facts about a member. They are the same in each list. */
export const personMarks = {
  medical: 'medkit-outline',
  firstAider: 'bandage-outline',
  noPhotos: 'videocam-off-outline',
  unpublished: 'volume-mute-outline',
} as const;

export type PersonMark = keyof typeof personMarks;

export function personMarksOf({ address }: Pick<Contact, 'address'>): PersonMark[] {
  const hasMark: Record<PersonMark, boolean | undefined> = {
    medical: address.hasMedicalData,
    firstAider: address.isFirstAider,
    noPhotos: address.photoPermission === false,
    unpublished: address.publicationConsent === false,
  };
  return (Object.keys(personMarks) as PersonMark[]).filter((mark) => hasMark[mark]);
}
