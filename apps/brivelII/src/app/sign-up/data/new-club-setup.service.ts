import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { firstDefinedValue } from '@common/loadable';
import type { ClubRecord } from '@common/wire/session';
import type { UserCheck } from '@common/wire/sign-up';
import { UserCheckService } from './user-check.service';

/** How far the setting-up of a club has come: the next page is teams, or the colours, or it is done. */
export const SetupStep = { Teams: 0, Customise: 2, Finished: 4 } as const;

const name = 'newClubSetup';

/** Remembers across devices how far a person has come with each new club. */
@Injectable({ providedIn: 'root' })
export class NewClubSetupService {
  private readonly attributes = inject(UserAttributesService);
  private readonly account = inject(UserAccountService);
  private readonly users = inject(UserCheckService);

  /** One call after the other, so that no step creates a second row. */
  private last: Promise<unknown> = Promise.resolve();

  setAttribute(
    step: number,
    { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>,
    userAccountId: number,
  ): void {
    this.last = this.settled().then(async () => {
      const rows = await firstDefinedValue(this.attributes.hasAttribute(name));
      const known = rows && rows.find((row) => row.dravoVoucherId === dravoVoucherId);
      await this.attributes.record({
        attributeId: known ? known.attributeId : -1,
        userAccountId,
        dravoVoucherId,
        created: -1,
        edited: -1,
        name,
        value: String(step),
      });
    });
  }

  /** Home opens while the last step is still on its way, and would ask to finish what is done. */
  private settled(): Promise<unknown> {
    return this.last.catch(() => undefined);
  }

  /** The clubs whose setting-up stands at that step; nothing when the person has set up none. */
  async checkStepClubAttribute(step: number): Promise<Pick<ClubRecord, 'dravoVoucherId'>[] | undefined> {
    const rows = await firstDefinedValue(this.attributes.hasAttribute(name));
    return rows === false ? undefined : rows.filter(({ value }) => Number(value) === step);
  }

  /** The step at which the setting-up of the current club was left, or nothing when it is done. */
  async pendingStep(): Promise<number | undefined> {
    await this.settled();
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    const rows = await firstDefinedValue(this.attributes.hasAttribute(name));
    const step = rows && rows.find((row) => row.dravoVoucherId === dravoVoucherId)?.value;
    return step && Number(step) !== SetupStep.Finished ? Number(step) : undefined;
  }

  /** Whether a person has an account already. */
  async asyncNewUserCheck(person: {
    fullName: string;
    mobileObj: { e164Number: string };
    email: string;
  }): Promise<{ checked: 'existingUser' | 'newUser' | 'error' } & Omit<UserCheck, 'checked'>> {
    const { fullName, mobileObj, email } = person;
    try {
      const found = await this.users.find({ fullName, mobileNumber: mobileObj.e164Number, email });
      return { ...found, checked: found.userAccountId ? 'existingUser' : 'newUser' };
    } catch {
      return { checked: 'error' };
    }
  }
}
