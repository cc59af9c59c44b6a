import type { GoCardlessMandate } from '@common/wire/payments/accounts';
import { randomUUID } from 'node:crypto';
import { areaState } from '../../area-state';
import { refuseUnless, type UntrustedId } from '../../handlers';
import { matchesId } from '../../record-access';

interface StoredMandate {
  userAccountId: number;
  mandate: GoCardlessMandate;
  /** The id of the form on which the owner of the bank account has to agree. */
  formId: string;
}

/** All direct debit mandates. With a mandate, somebody allows clubs to take money from their bank account. */
export const mandatesOf = areaState((world) => {
  const storedMandates: StoredMandate[] = [];

  const getMandate = (test: (stored: StoredMandate) => boolean): GoCardlessMandate => {
    const stored = storedMandates.find(test);
    refuseUnless(stored, 'We can’t find this mandate');
    return stored.mandate;
  };
  const findByForm = (formId: string) => getMandate((stored) => stored.formId === formId);

  return {
    findByForm,

    ofUser: (userAccountId: number): GoCardlessMandate[] =>
      storedMandates.filter((stored) => stored.userAccountId === userAccountId).map(({ mandate }) => mandate),

    /** Creates a mandate that isn’t active yet, and returns the id of the form on which the person has to agree. */
    createMandate(userAccountId: number, title: string): string {
      const mandate = {
        goCardlessMandateId: world.nextId('mandate'),
        title,
        mandate: '',
        status: 'PENDING',
        completed: -1,
        cancelled: -1,
      };
      const formId = randomUUID();
      storedMandates.push({ userAccountId, mandate, formId });
      return formId;
    },

    activateMandate(formId: string): void {
      const mandate = findByForm(formId);
      refuseUnless(mandate.status === 'PENDING', 'This form has already been filled in');
      const reference = `MD${String(mandate.goCardlessMandateId).padStart(6, '0')}`;
      Object.assign(mandate, { mandate: reference, status: 'ACTIVE', completed: Date.now() });
    },

    cancelMandate(userAccountId: number, mandateId: UntrustedId): GoCardlessMandate {
      const mandate = getMandate(
        (stored) =>
          stored.userAccountId === userAccountId && matchesId(mandateId, stored.mandate.goCardlessMandateId),
      );
      return Object.assign(mandate, { status: 'CANCELLED', cancelled: Date.now() });
    },
  };
});
