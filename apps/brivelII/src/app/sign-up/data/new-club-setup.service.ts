import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { firstDefinedValue } from '@common/loadable';
import type { ClubRecord } from '@common/wire/session';
import type { UserCheck } from '@common/wire/sign-up';
import { UserCheckService } from './user-check.service';

/** How far a club's setup has come. Each value stands for the next page: teams, colours, or none. */
export const SetupStep = { Teams: 0, Customise: 2, Finished: 4 } as const;

const name = 'newClubSetup';

/** Stores how far a person has come with the setup of each new club, for all their devices. */
@Injectable({ providedIn: 'root' })
export class NewClubSetupService {
  private readonly attributes = inject(UserAttributesService);
  private readonly account = inject(UserAccountService);
  private readonly accountCheck = inject(UserCheckService);

  /**
   * The request that stores the last step. The next request waits for it, because two at once would create two records.
   */
  private lastSave: Promise<unknown> = Promise.resolve();

  setAttribute(
    step: number,
    { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>,
    userAccountId: number,
  ): void {
    this.lastSave = this.waitForLastSave().then(async () => {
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

  /**
   * Waits until the last step is stored. Otherwise the home page could ask to finish a club that is already complete.
   */
  private waitForLastSave(): Promise<unknown> {
    return this.lastSave.catch(() => undefined);
  }

  /** The clubs whose setup is at this step. Undefined if the person hasn't set up any club. */
  async checkStepClubAttribute(step: number): Promise<Pick<ClubRecord, 'dravoVoucherId'>[] | undefined> {
    const rows = await firstDefinedValue(this.attributes.hasAttribute(name));
    return rows === false ? undefined : rows.filter(({ value }) => Number(value) === step);
  }

  /** The step at which the current club's setup was left, or undefined if it is finished. */
  async pendingStep(): Promise<number | undefined> {
    await this.waitForLastSave();
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    const rows = await firstDefinedValue(this.attributes.hasAttribute(name));
    const step = rows && rows.find((row) => row.dravoVoucherId === dravoVoucherId)?.value;
    return step && Number(step) !== SetupStep.Finished ? Number(step) : undefined;
  }

  /** Checks whether a person already has an account. */
  async asyncNewUserCheck(person: {
    fullName: string;
    mobileObj: { e164Number: string };
    email: string;
  }): Promise<{ checked: 'existingUser' | 'newUser' | 'error' } & Omit<UserCheck, 'checked'>> {
    const { fullName, mobileObj, email } = person;
    try {
      const found = await this.accountCheck.findAccount({
        fullName,
        mobileNumber: mobileObj.e164Number,
        email,
      });
      return { ...found, checked: found.userAccountId ? 'existingUser' : 'newUser' };
    } catch {
      return { checked: 'error' };
    }
  }
}
