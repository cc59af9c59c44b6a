import { Component, computed, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { OpenClub, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { PersonStepComponent } from '../components/person-step.component';
import { WhyButtonComponent } from '../components/why-button.component';
import { PersonStepPage } from '../data/person-step-page';

/** Asks for the details of a guardian, and for their relationship to each player. */
@Component({
  selector: 'app-page4',
  imports: [ionic, PersonStepComponent, TranslatePipe, WhyButtonComponent],
  template: `
    @if (voucher(); as club) {
      <app-person-step
        [club]="club"
        [heading]="'clubRegPage4.title.' + which() | translate"
        [intro]="'clubRegPage4.heading.' + which() | translate"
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
              (ionInput)="relate($index, $event.detail.value ?? '')"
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
  protected readonly kind = 'guardians';
  protected readonly relationshipControls = signal<string[]>([]);
  /**
   * Decides which texts are shown: those for the first guardian of somebody who registers themselves, for a person who
   * registers others, or for a further guardian.
   */
  protected readonly which = computed(() => {
    const { guardians = [], registered = 'other' } = this.regObj() ?? {};
    return guardians.some(({ fullName }) => fullName.trim()) ? 'more' : registered;
  });

  protected override entered(club: OpenClub, regObj: RegistrationObject): void {
    const known = this.begun(regObj) ?? regObj.guardians[regObj.playerGuardianIndex];
    super.entered(club, regObj);
    this.relationshipControls.set([...(known?.relationships ?? [])]);
  }

  protected relate(index: number, relation: string): void {
    this.relationshipControls.update((relations) => {
      const changed = [...relations];
      changed[index] = relation;
      return changed;
    });
  }

  protected override typed(): RegistrationPerson {
    const players = this.regObj()?.players ?? [];
    const relationships = players.map((_, index) => this.relationshipControls()[index]?.trim() ?? '');
    return { ...super.typed(), relationships };
  }

  protected completed(typed: RegistrationPerson): RegistrationPerson {
    return typed;
  }

  protected next({ guardians, registered, addRelative }: RegistrationObject): string {
    const isOnly = guardians.length === 1 && (registered === 'myself' || !!addRelative);
    return isOnly ? 'page5' : 'page2';
  }
}
