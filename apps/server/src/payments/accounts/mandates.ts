import type { GoCardlessMandate } from '@common/wire/payments/accounts';
import { randomUUID } from 'node:crypto';
import { refuseUnless, type UntrustedId } from '../../handlers';
import { matchesId } from '../../record-access';
import { areaState } from '../../world';

interface StoredMandate {
  userAccountId: number;
  mandate: GoCardlessMandate;
  /** The name of the form on which the owner still has to agree. */
  formId: string;
}

/** The direct debit mandates of all people. They allow clubs to take money from a bank account. */
export const mandatesOf = areaState((world) => {
  const all: StoredMandate[] = [];
  const kept = (fits: (one: StoredMandate) => boolean) => {
    const found = all.find(fits);
    refuseUnless(found, 'We can’t find this mandate');
    return found;
  };
  return {
    ofUser: (userAccountId: number) =>
      all.filter((one) => one.userAccountId === userAccountId).map(({ mandate }) => mandate),
    /** Creates a mandate, and returns the name of its form. */
    createMandate(userAccountId: number, title: string): string {
      const goCardlessMandateId = world.nextId('mandate');
      const times = { completed: -1, cancelled: -1 };
      const mandate = { goCardlessMandateId, title, mandate: '', status: 'PENDING', ...times };
      const form = randomUUID();
      all.push({ userAccountId, mandate, formId: form });
      return form;
    },
    findByForm: (form: string): GoCardlessMandate => kept((one) => one.formId === form).mandate,
    activateMandate(form: string): void {
      const { mandate } = kept((one) => one.formId === form);
      refuseUnless(mandate.status === 'PENDING', 'This form has already been filled in');
      const reference = `MD${String(mandate.goCardlessMandateId).padStart(6, '0')}`;
      Object.assign(mandate, { mandate: reference, status: 'ACTIVE', completed: Date.now() });
    },
    cancelMandate(userAccountId: number, id: UntrustedId): GoCardlessMandate {
      const { mandate } = kept(
        (one) => one.userAccountId === userAccountId && matchesId(id, one.mandate.goCardlessMandateId),
      );
      return Object.assign(mandate, { status: 'CANCELLED', cancelled: Date.now() });
    },
  };
});
