/*
 * Collects a guardian's details together with one relationship text per player. The base class
 * handles the person's own fields, and this class adds the relationships when a guardian is shown
 * and when the entered data is read back. Relationships are matched to players only by position,
 * so both lists have to keep the same order. A guardian who counts as a junior is rejected with a
 * message, and the next page depends on how many guardians there are and who is being registered.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ionic } from '@app/shared/ionic';
import type { OpenClub, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { PersonStepComponent } from '../components/person-step.component';
import { WhyButtonComponent } from '../components/why-button.component';
import { PersonStepPage } from '../data/person-step-page';
import { isJunior } from '../data/prove-person.service';
import { StepPaths } from '../data/step-paths';

/** Asks for the details of a guardian, and for their relationship to each player. */
@Component({
  selector: 'app-page4',
  imports: [ionic, PersonStepComponent, TranslatePipe, WhyButtonComponent],
  template: `
    @if (voucher(); as club) {
      <app-person-step
        [club]="club"
        [heading]="'clubRegPage4.title.' + textVariant() | translate"
        [intro]="'clubRegPage4.heading.' + textVariant() | translate"
        [form]="theForm()"
        [labels]="registrationLabels()"
        [running]="continue.running()"
        (back)="back()"
        (done)="continue.run()"
      >
        @for (player of regObj()?.players; track $index) {
          @let label = 'clubRegPage4.myRel' | translate: { name: player.firstName };
          <div>
            <ion-input
              labelPlacement="stacked"
              autocapitalize="words"
              [label]="label"
              [placeholder]="'clubRegPage4.relExample' | translate"
              [value]="relationshipControls()[$index]"
              (ionInput)="setRelationship($index, $event.detail.value ?? '')"
            />
            <app-why-button of="relationship" [label]="label" />
          </div>
        }
      </app-person-step>
    }
  `,
  styles: `
    /* The same layout as the fields above. */
    div {
      display: grid;
      grid-template-columns: minmax(0, 1fr) 44px;
      gap: var(--space-3);
    }
  `,
})
export class Page4Page extends PersonStepPage {
  private readonly alerts = inject(AlertsService);

  protected readonly kind = 'guardians';
  /**
   * The entry at index i belongs to the player at index i. The list can be shorter than the list
   * of players until something is typed.
   */
  protected readonly relationshipControls = signal<string[]>([]);
  /**
   * Decides which texts are shown: those for the first guardian of somebody who registers themselves ("myself"), for a
   * person who registers others ("other"), or for a further guardian ("more").
   */
  protected readonly textVariant = computed(() => {
    // Without a registration the texts for 'other' are used. A blank guardian who was just added
    // doesn't count: one unnamed guardian with 'myself' gives 'myself', and as soon as a guardian
    // with a name is stored the result is 'more'.
    const { guardians = [], registered = 'other' } = this.regObj() ?? {};
    const hasGuardian = guardians.some(({ fullName }) => fullName.trim());
    return hasGuardian ? 'more' : registered;
  });

  protected override showStep(club: OpenClub, regObj: RegistrationObject): void {
    const enteredGuardian = regObj.guardians[regObj.playerGuardianIndex];
    // A draft takes precedence over the stored guardian. Both can be missing, in which case the
    // relationships start empty.
    const guardian = this.findPersonDraft(regObj) ?? enteredGuardian;
    super.showStep(club, regObj);
    // The list is copied, so the signal doesn't share its array with the draft or the
    // registration.
    this.relationshipControls.set([...(guardian?.relationships ?? [])]);
  }

  protected setRelationship(playerIndex: number, relationship: string): void {
    this.relationshipControls.update((relationships) => {
      // A signal notifies its readers only if it gets a different value, so the array is copied
      // instead of changed in place. Typing for player 2 first leaves gaps at 0 and 1, which
      // readEnteredPerson() fills.
      const changedRelationships = [...relationships];
      changedRelationships[playerIndex] = relationship;
      return changedRelationships;
    });
  }

  protected override readEnteredPerson(): RegistrationPerson {
    const players = this.regObj()?.players ?? [];
    const typedRelationships = this.relationshipControls();
    // Going through the players gives exactly one entry for each. With three players and only '
    // mother ' typed for the second, the result is '', 'mother', ''.
    const relationships = players.map((_, index) => typedRelationships[index]?.trim() ?? '');
    return { ...super.readEnteredPerson(), relationships };
  }

  /** Parents sometimes enter their child's birthday for themselves. The server would refuse this registration. */
  protected async completePerson(enteredPerson: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    // An adult is returned unchanged. For a junior, undefined takes the place of the person once
    // the message call has finished.
    if (!isJunior(enteredPerson)) return enteredPerson;

    await this.alerts.showMessage('clubRegPage4.notAdult', 'clubRegPage4.notAdultHelp');
    return undefined;
  }

  protected nextPage({ guardians, registered, addRelative }: RegistrationObject): string {
    // One guardian is enough for 'myself', or if addRelative is set, and leads straight to
    // sending. One guardian with 'other' and no addRelative, or two guardians in any case, lead to
    // the family list.
    const needsNoOtherGuardian = registered === 'myself' || !!addRelative;
    const isComplete = guardians.length === 1 && needsNoOtherGuardian;
    return isComplete ? StepPaths.sendRegistration : StepPaths.familyMembers;
  }
}
