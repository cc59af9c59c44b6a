import { expect, it } from 'vitest';
import { withName } from './teamsheet-names';

it('splits a name into parts only if it was changed', () => {
  const anna = { firstName: 'Anna', lastName: 'van der Berg' };
  expect(withName(anna, 'Anna van der Berg')).toMatchObject(anna);
  expect(withName(anna, ' Ann  Marie Smith ')).toMatchObject({ firstName: 'Ann Marie', lastName: 'Smith' });
  expect(withName(anna, 'Zico')).toMatchObject({ firstName: '', lastName: 'Zico', fullName: 'Zico' });
});
