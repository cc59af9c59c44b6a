/** A field of the registration that is explained to the person. The texts are stored under this name. */
export type Explained =
  | 'name'
  | 'phone'
  | 'email'
  | 'gender'
  | 'dob'
  | 'occupation'
  | 'relation'
  | 'address'
  | 'postcode'
  | 'section';

/** The fields that are explained on a step. */
export function explainedOn(
  slide: number,
  isGuardian: boolean,
  isDependant: boolean,
  postcodeRequired: boolean,
): Explained[] {
  const who: Explained[] = ['name', 'phone', 'email'];
  const address: Explained = postcodeRequired && !isGuardian ? 'postcode' : 'address';
  const ifPlayer = (...fields: Explained[]) => (isGuardian ? [] : fields);
  if (slide === 0) return who;
  if (slide === 1) {
    return [
      ...ifPlayer('gender', 'dob'),
      'occupation',
      ...(isGuardian ? (['relation'] as const) : []),
      address,
      ...ifPlayer('section'),
    ];
  }
  if (slide !== 2) return [];
  return [
    ...who,
    ...ifPlayer('gender', 'dob'),
    ...(!isGuardian || isDependant ? (['occupation', 'relation'] as const) : []),
    ...ifPlayer(address, 'section'),
  ];
}
