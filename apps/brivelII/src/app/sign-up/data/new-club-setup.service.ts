import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { firstDefinedValue } from '@common/loadable';
import type { ClubRecord } from '@common/wire/session';
import type { UserAttribute, UserCheck } from '@common/wire/sign-up';
import { UserCheckService } from './user-check.service';

/** How far a club's setup has come. Each value stands for the next page: teams, colours, or none. */
export const SetupStep = { Teams: 0, Customise: 2, Finished: 4 } as const;

const ATTRIBUTE_NAME = 'newClubSetup';

/** Stores how far a person has come with the setup of each new club, for all their devices. */
@Service()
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
      const storedSteps = await this.loadStoredSteps();
      const previousStep = storedSteps.find((attribute) => attribute.dravoVoucherId === dravoVoucherId);
      await this.attributes.record({
        attributeId: previousStep?.attributeId ?? -1,
        userAccountId,
        dravoVoucherId,
        created: -1,
        edited: -1,
        name: ATTRIBUTE_NAME,
        value: String(step),
      });
    });
  }

  /** Returns the last step in each club that the person has set up. */
  private async loadStoredSteps(): Promise<UserAttribute[]> {
    const attributes = await firstDefinedValue(this.attributes.hasAttribute(ATTRIBUTE_NAME));
    return attributes || [];
  }

  /**
   * Waits until the last step is stored. Otherwise the home page could ask to finish a club that is already complete.
   */
  private waitForLastSave(): Promise<unknown> {
    return this.lastSave.catch(() => undefined);
  }

  /** The clubs whose setup is at this step. */
  async checkStepClubAttribute(step: number): Promise<Pick<ClubRecord, 'dravoVoucherId'>[]> {
    const storedSteps = await this.loadStoredSteps();
    return storedSteps.filter(({ value }) => Number(value) === step);
  }

  /** The step at which the current club's setup was left, or undefined if it is finished. */
  async pendingStep(): Promise<number | undefined> {
    await this.waitForLastSave();
    const { dravoVoucherId } = this.account.clubService.getCurrentClub();
    const storedSteps = await this.loadStoredSteps();
    const lastStep = storedSteps.find((attribute) => attribute.dravoVoucherId === dravoVoucherId);
    if (!lastStep?.value) return undefined;

    const step = Number(lastStep.value);
    return step === SetupStep.Finished ? undefined : step;
  }

  /** Checks whether a person already has an account. */
  async asyncNewUserCheck(person: {
    fullName: string;
    mobileObj: { e164Number: string };
    email: string;
  }): Promise<{ checked: 'existingUser' | 'newUser' | 'error' } & Omit<UserCheck, 'checked'>> {
    const { fullName, mobileObj, email } = person;
    const mobileNumber = mobileObj.e164Number;
    try {
      const account = await this.accountCheck.findAccount({ fullName, mobileNumber, email });
      return { ...account, checked: account.userAccountId ? 'existingUser' : 'newUser' };
    } catch {
      return { checked: 'error' };
    }
  }
}
