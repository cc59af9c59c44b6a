/*
 * Shows the players and guardians of the current registration and lets the person edit, remove or
 * add entries. Both lists are read from the registration object through one filter that hides
 * people without a name. Positions in these lists also serve as positions in the registration,
 * which works because unfinished entries are removed from it when the step is shown. Adding
 * appends a blank person and then goes through the same path as editing.
 */
import { Component, computed } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { EnteredPeopleComponent } from '../components/entered-people.component';
import { StepFrameComponent } from '../components/step-frame.component';
import { StepPage } from '../data/step-page';
import { StepPaths } from '../data/step-paths';

/**
 * These names are keys of the registration object and also endings of translation keys, so they
 * can't be renamed here alone.
 */
type Kind = 'players' | 'guardians';

/** Lists the members of the family who are already entered, to edit and add people. */
@Component({
  selector: 'app-page2',
  imports: [ionic, EnteredPeopleComponent, StepFrameComponent, TranslatePipe],
  template: `
    @if (voucher(); as club) {
      <app-step-frame
        [club]="club"
        [heading]="'clubRegPage2.heading' | translate"
        (back)="goBackToStep('page1')"
      >
        @for (kind of kinds; track kind) {
          <section>
            <h2 class="head">{{ 'clubRegPage2.' + kind | translate }}</h2>
            @if (players().length && people(kind).length) {
              <app-entered-people
                [people]="people(kind)"
                (edit)="edit(kind, $event)"
                (remove)="removePerson(kind, $event)"
              />
            }
            <ion-button
              [fill]="kind === 'players' && !players().length ? 'solid' : 'outline'"
              (click)="add(kind)"
            >
              <ion-icon slot="start" name="add-outline" />
              {{ 'clubRegPage2.' + (people(kind).length ? 'another' : 'first') + '.' + kind | translate }}
            </ion-button>
          </section>
        }
        @if (showContinue()) {
          <ion-footer>
            <ion-toolbar>
              <ion-button expand="block" (click)="openStep('page5')">{{
                'clubRegPage5.continue' | translate
              }}</ion-button>
            </ion-toolbar>
          </ion-footer>
        }
      </app-step-frame>
    }
  `,
  styles: `
    section > ion-button {
      justify-self: start;
    }
  `,
})
export class Page2Page extends StepPage {
  protected readonly kinds = ['players', 'guardians'] as const;
  protected readonly players = computed(() => this.people('players'));
  /** True if there is a player, and also a guardian if the person registers somebody else. */
  protected readonly showContinue = computed(() => {
    // With one player and no guardian, 'myself' gives true and 'other' gives false. With no player
    // the result is false in both cases.
    const registersThemselves = this.regObj()?.registered === 'myself';
    const hasGuardian = this.people('guardians').length > 0;
    return this.players().length > 0 && (registersThemselves || hasGuardian);
  });

  /** The people who are completely entered. Entries without a name were started, but not finished. */
  protected people(kind: Kind) {
    // A registration that doesn't exist yet counts as empty. A name made only of spaces is trimmed
    // to nothing and counts as unfinished.
    const people = this.regObj()?.[kind] ?? [];
    return people.filter(({ fullName }) => fullName.trim());
  }

  /** Removes people from the registration whose details weren't finished. */
  protected showStep(): void {
    // The template passes positions from the filtered lists, while edit() applies them to the
    // registration itself. Writing the filtered lists back keeps both the same: if entry 0 were
    // unfinished and stayed, choosing the first visible person would open the wrong one.
    this.clubRegister.extendRegObject({
      players: this.people('players'),
      guardians: this.people('guardians'),
    });
  }

  protected async edit(kind: Kind, index: number): Promise<void> {
    // The index has to be set before the step opens, because the details page reads it to find the
    // person to show.
    this.clubRegister.setPlayerGuardianIndex(index);
    await this.openStep(kind === 'players' ? StepPaths.playerDetails : StepPaths.guardianDetails);
  }

  protected async add(kind: Kind): Promise<void> {
    const people = this.people(kind);
    // The blank person goes to the end, so its index is the old length: with two people entered,
    // the new one is at index 2.
    this.clubRegister.extendRegObject({ [kind]: [...people, this.clubRegister.newPerson()] });
    await this.edit(kind, people.length);
  }
}
