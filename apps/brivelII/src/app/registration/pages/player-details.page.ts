import { Component } from '@angular/core';
import type { OpenClub, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { PersonStepComponent } from '../components/person-step.component';
import { PersonStepPage } from '../data/person-step-page';
import { isJunior, isNamesake, isSame, ownContacts, withParentSections } from '../data/prove-person.service';

/** Asks for the details of a new member: the person themselves, or somebody for whom they are the guardian. */
@Component({
  selector: 'app-page3',
  imports: [PersonStepComponent, TranslatePipe],
  template: `
    @if (voucher(); as club) {
      <app-person-step
        [club]="club"
        [heading]="'clubRegPage3.title.' + regObj()?.registered | translate"
        [form]="theForm()"
        [labels]="registrationLabels()"
        [running]="continue.running()"
        (back)="back()"
        (done)="continue.run()"
      />
    }
  `,
})
export class Page3Page extends PersonStepPage {
  protected readonly kind = 'players';

  /** Makes sure that a child isn't confused with a parent who has the same contact details. */
  protected async completed(
    typed: RegistrationPerson,
    { registrationSettings }: OpenClub,
  ): Promise<RegistrationPerson | undefined> {
    const isWithParents = !!registrationSettings?.['teamParentSection'];
    const person = isWithParents
      ? {
          ...typed,
          registrationLabelIds: withParentSections(typed.registrationLabelIds, this.registrationLabels()),
        }
      : typed;
    const { registered, guardians, players, playerGuardianIndex } = this.register.getRegObj() ?? {};
    if (registered !== 'other') return person;

    // A parent who plays, too, has already entered their contact details.
    const twin = isJunior(person) ? undefined : guardians?.find((guardian) => isNamesake(guardian, person));
    if (twin) {
      const isTold = !!person.email || !!person.mobileNumber;
      const isOne = isTold ? isSame(twin, person) : await this.people.isOne(person);
      if (isOne === undefined) return undefined;
      const { email, mobileNumber, mobileObj, userAccountId, userHash } = twin;
      if (isOne) return { ...person, email, mobileNumber, mobileObj, userAccountId, userHash };
    }
    const own = ownContacts([...(guardians ?? []), person])(person);
    const before = players?.[playerGuardianIndex ?? 0];
    const isSettled = before?.email === own.email && before.mobileNumber === own.mobileNumber;
    return isSettled ? own : this.people.withOwnContact(own);
  }

  protected next({ registered, addUser, guardians }: RegistrationObject): string {
    if (registered === 'myself') return 'page5';
    if (!addUser) return 'page2';
    this.register.setPlayerGuardianIndex(guardians.length);
    return 'page4';
  }
}
