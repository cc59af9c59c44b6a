import { Slides } from './joining-steps';

/** A field of the registration that is explained to the person. The texts are stored under this name. */
export type ExplainedField =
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

/** The fields that are explained on a step. `isDependant` means that the second person is a junior's guardian. */
export function explainedFieldsOnStep(
  slide: number,
  isGuardian: boolean,
  isDependant: boolean,
  postcodeRequired: boolean,
): ExplainedField[] {
  const nameFields: ExplainedField[] = ['name', 'phone', 'email'];
  const addressField: ExplainedField = postcodeRequired ? 'postcode' : 'address';
  if (slide === Slides.name) return nameFields;
  if (slide === Slides.details) {
    return isGuardian
      ? ['occupation', 'relation', 'address']
      : ['gender', 'dob', 'occupation', addressField, 'section'];
  }
  if (slide !== Slides.secondPerson) return [];
  if (isGuardian) return isDependant ? [...nameFields, 'occupation', 'relation'] : nameFields;
  return [...nameFields, 'gender', 'dob', 'occupation', 'relation', addressField, 'section'];
}
