import { Component } from '@angular/core';
import type { OpenClub, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { PersonStepComponent } from '../components/person-step.component';
import { PersonStepPage } from '../data/person-step-page';
import {
  addSelectableSections,
  hasSameName,
  isJunior,
  isSamePerson,
  withoutSharedContactDetails,
} from '../data/prove-person.service';
import { StepPaths } from '../data/step-paths';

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
  protected async completePerson(
    enteredPerson: RegistrationPerson,
    { registrationSettings }: OpenClub,
  ): Promise<RegistrationPerson | undefined> {
    const player = { ...enteredPerson };
    const joinsParentSections = !!registrationSettings?.['teamParentSection'];
    if (joinsParentSections) {
      player.registrationLabelIds = addSelectableSections(
        player.registrationLabelIds,
        this.registrationLabels(),
      );
    }
    const regObj = this.clubRegister.getRegObj();
    if (regObj?.registered !== 'other') return player;

    const guardian = isJunior(player)
      ? undefined
      : regObj.guardians.find((person) => hasSameName(person, player));
    if (guardian) {
      const isSame = await this.isGuardian(player, guardian);
      if (isSame === undefined) return undefined;
      if (isSame) return withAccountOf(guardian, player);
    }
    return this.separateFromGuardians(player, regObj);
  }

  /** Whether a player is the guardian with the same name. Asks the person if the contact details don't tell. */
  private async isGuardian(
    player: RegistrationPerson,
    guardian: RegistrationPerson,
  ): Promise<boolean | undefined> {
    const hasContactDetails = !!player.email || !!player.mobileNumber;
    return hasContactDetails ? isSamePerson(guardian, player) : this.personProof.askIfGuardianPlays(player);
  }

  /** Makes sure that a child isn't confused with a parent who has the same contact details. */
  private async separateFromGuardians(
    enteredPlayer: RegistrationPerson,
    { guardians, players, playerGuardianIndex }: RegistrationObject,
  ): Promise<RegistrationPerson | undefined> {
    const player = withoutSharedContactDetails(enteredPlayer, [...guardians, enteredPlayer]);
    const previousEntry = players[playerGuardianIndex];
    const areContactsUnchanged =
      previousEntry?.email === player.email && previousEntry.mobileNumber === player.mobileNumber;
    return areContactsUnchanged ? player : this.personProof.askWhoseContactDetails(player);
  }

  protected nextPage({ registered, addUser: addsGuardian, guardians }: RegistrationObject): string {
    if (registered === 'myself') return StepPaths.sendRegistration;
    if (!addsGuardian) return StepPaths.familyMembers;

    this.clubRegister.setPlayerGuardianIndex(guardians.length);
    return StepPaths.guardianDetails;
  }
}

/** Parents who play, too, have already entered their contact details as a guardian. */
function withAccountOf(guardian: RegistrationPerson, player: RegistrationPerson): RegistrationPerson {
  const { email, mobileNumber, mobileObj, userAccountId, userHash } = guardian;
  return { ...player, email, mobileNumber, mobileObj, userAccountId, userHash };
}
