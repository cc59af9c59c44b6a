import type { GoCardlessMandate } from '@common/wire/payments/accounts';
import { randomUUID } from 'node:crypto';
import { refuseUnless, type UntrustedId } from '../../handlers';
import { matchesId } from '../../record-access';
import { areaState } from '../../world';

interface Kept {
  userAccountId: number;
  mandate: GoCardlessMandate;
  /** The name of the form on which the owner still has to agree. */
  form: string;
}

/** The direct debit mandates of all people. They allow clubs to take money from a bank account. */
export const mandatesOf = areaState((world) => {
  const all: Kept[] = [];
  const kept = (fits: (one: Kept) => boolean) => {
    const found = all.find(fits);
    refuseUnless(found, 'We can’t find this mandate');
    return found;
  };
  return {
    of: (userAccountId: number) =>
      all.filter((one) => one.userAccountId === userAccountId).map(({ mandate }) => mandate),
    /** Creates a mandate, and returns the name of its form. */
    begin(userAccountId: number, title: string): string {
      const goCardlessMandateId = world.nextId('mandate');
      const times = { completed: -1, cancelled: -1 };
      const mandate = { goCardlessMandateId, title, mandate: '', status: 'PENDING', ...times };
      const form = randomUUID();
      all.push({ userAccountId, mandate, form });
      return form;
    },
    asked: (form: string): GoCardlessMandate => kept((one) => one.form === form).mandate,
    complete(form: string): void {
      const { mandate } = kept((one) => one.form === form);
      refuseUnless(mandate.status === 'PENDING', 'This form has already been filled in');
      const reference = `MD${String(mandate.goCardlessMandateId).padStart(6, '0')}`;
      Object.assign(mandate, { mandate: reference, status: 'ACTIVE', completed: Date.now() });
    },
    cancel(userAccountId: number, id: UntrustedId): GoCardlessMandate {
      const { mandate } = kept(
        (one) => one.userAccountId === userAccountId && matchesId(id, one.mandate.goCardlessMandateId),
      );
      return Object.assign(mandate, { status: 'CANCELLED', cancelled: Date.now() });
    },
  };
});
