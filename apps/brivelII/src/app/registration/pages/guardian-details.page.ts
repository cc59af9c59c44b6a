import { Component, computed, inject, signal } from '@angular/core';
import { FormGroup } from '@angular/forms';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { countries } from '@common/countries';
import type { RegistrationLabel, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import type { OpenClub } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { PersonStepComponent } from '../components/person-step.component';
import { detailControls, fillForm, nameControls, type PersonForm, toPerson } from '../data/person-form';
import { ProvePersonService } from '../data/prove-person.service';
import { StepPage } from '../data/step-page';

/** Somebody who answers for the players, and what they are to each of them. */
@Component({
  selector: 'app-page4',
  imports: [ionic, PersonStepComponent, TranslatePipe],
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
          <ion-input
            labelPlacement="stacked"
            autocapitalize="words"
            [label]="'clubRegPage4.myRel' | translate: { name: player.firstName }"
            [placeholder]="'clubRegPage4.relExample' | translate"
            [value]="relationshipControls()[$index]"
            (ionInput)="relate($index, $event.detail.value ?? '')"
          />
        }
      </app-person-step>
    }
  `,
})
export class Page4Page extends StepPage {
  private readonly language = inject(LanguageService);
  private readonly people = inject(ProvePersonService);
  private readonly toasts = inject(ToastService);

  protected readonly theForm = signal(new FormGroup({}) as PersonForm);
  protected readonly relationshipControls = signal<string[]>([]);
  protected readonly registrationLabels = signal<RegistrationLabel[]>([]);
  /** The first guardian of who registers themselves, the one who registers others, or another. */
  protected readonly which = computed(() => {
    const { guardians = [], registered = 'other' } = this.regObj() ?? {};
    return guardians.some(({ fullName }) => fullName.trim()) ? 'more' : registered;
  });

  constructor() {
    super();
  }

  protected entered(club: OpenClub, { guardians, playerGuardianIndex }: RegistrationObject): void {
    const labels = this.clubRegService.offered();
    const details = detailControls('player', false, labels.length > 1);
    const form = new FormGroup({ ...nameControls(true, true), ...details }) as PersonForm;
    const known = guardians[playerGuardianIndex];
    if (known) fillForm(form, known);
    const { regGroup } = this.clubRegService;
    if (regGroup && !form.controls.registrationLabelIds?.value.length) {
      form.controls.registrationLabelIds?.setValue([regGroup.contactLabelId]);
    }
    // Most live where the club is; who says something else keeps it.
    const country = form.controls.countryId;
    const home = countries.find(({ code }) => code === club.countryCode.toUpperCase());
    if (country?.pristine && !country.value && home) country.setValue(home.id);
    this.relationshipControls.set([...(known?.relationships ?? [])]);
    this.registrationLabels.set(labels);
    this.theForm.set(form);
  }

  protected relate(index: number, relation: string): void {
    this.relationshipControls.update((relations) => {
      const changed = [...relations];
      changed[index] = relation;
      return changed;
    });
  }

  protected async back(): Promise<void> {
    const { fromPath } = this.regObj() ?? {};
    if (fromPath) await this.navigation.navigateBack(fromPath);
    else await this.backTo('page2');
  }

  protected readonly continue = new Task(async () => {
    const club = this.voucher();
    if (!club || this.theForm().invalid) return;
    const labels = this.registrationLabels();
    const typed = toPerson([this.theForm()], this.clubRegService.newPerson());
    if (labels.length === 1) typed.registrationLabelIds = labels.map((label) => label.contactLabelId);
    typed.registrationLabelId = typed.registrationLabelIds[0];
    const players = this.regObj()?.players ?? [];
    typed.relationships = players.map((_, index) => this.relationshipControls()[index]?.trim() ?? '');
    const person = await this.people.prove(typed, club);
    const said = (key: string) => `${typed.fullName}: ${this.language.text(key)}`;
    if (!person) return this.toasts.presentToast(said('clubRegPage3.errorValidatingUser'));
    await this.userChecked(person);
    void this.toasts.presentToast(said('clubRegPage4.guardianSuccess'));
  });

  private async userChecked(person: RegistrationPerson): Promise<void> {
    const regObj = this.clubRegService.getRegObj();
    if (!regObj) return;
    const guardians = [...regObj.guardians];
    // Whole: the account that somebody proved before belongs to what they typed then.
    guardians[regObj.playerGuardianIndex] = person;
    this.clubRegService.extendRegObject({ guardians });
    const isOnly = guardians.length === 1 && (regObj.registered === 'myself' || !!regObj.addRelative);
    await this.toPage(isOnly ? 'page5' : 'page2');
  }
}
