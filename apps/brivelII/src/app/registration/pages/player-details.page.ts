import { Component, inject, signal } from '@angular/core';
import { FormGroup } from '@angular/forms';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { Task } from '@app/shared/task';
import type { RegistrationLabel, RegistrationObject, RegistrationPerson } from '@common/wire/registration';
import type { OpenClub } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { PersonStepComponent } from '../components/person-step.component';
import { detailControls, fillForm, nameControls, type PersonForm, toPerson } from '../data/person-form';
import { ownContacts, ProvePersonService, withParentSections } from '../data/prove-person.service';
import { StepPage } from '../data/step-page';

/** One who is going to be a member: the person themselves, or somebody in their care. */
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
export class Page3Page extends StepPage {
  private readonly language = inject(LanguageService);
  private readonly people = inject(ProvePersonService);
  private readonly toasts = inject(ToastService);

  protected readonly theForm = signal(new FormGroup({}) as PersonForm);
  protected readonly registrationLabels = signal<RegistrationLabel[]>([]);

  constructor() {
    super();
  }

  protected entered(club: OpenClub, { players, playerGuardianIndex }: RegistrationObject): void {
    const labels = this.clubRegService.offered();
    const { postcodeRequired } = club.registrationSettings ?? {};
    const details = detailControls('player', !!postcodeRequired, labels.length > 1);
    const form = new FormGroup({ ...nameControls(false), ...details }) as PersonForm;
    const known = players[playerGuardianIndex];
    if (known) fillForm(form, known);
    const { regGroup } = this.clubRegService;
    if (regGroup && !form.controls.registrationLabelIds?.value.length) {
      form.controls.registrationLabelIds?.setValue([regGroup.contactLabelId]);
    }
    this.registrationLabels.set(labels);
    this.theForm.set(form);
  }

  protected async back(): Promise<void> {
    const { fromPath } = this.regObj() ?? {};
    if (fromPath) await this.navigation.navigateBack(fromPath);
    else await this.backTo(this.regObj()?.players.some(({ fullName }) => fullName) ? 'page2' : 'page1');
  }

  protected readonly continue = new Task(async () => {
    const club = this.voucher();
    if (!club || this.theForm().invalid) return;
    const typed = this.sectionsOf(toPerson([this.theForm()], this.clubRegService.newPerson()), club);
    const own = await this.withOwnContact(typed);
    if (!own) return;
    const person = await this.people.prove(own, club);
    const said = (key: string) => `${typed.fullName}: ${this.language.text(`clubRegPage3.${key}`)}`;
    if (!person) return this.toasts.presentToast(said('errorValidatingUser'));
    await this.userChecked(person);
    void this.toasts.presentToast(said('addSuccess'));
  });

  /** A child who is reached by a parent's number isn't taken for the parent. */
  private async withOwnContact(typed: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const { registered, guardians, players, playerGuardianIndex } = this.clubRegService.getRegObj() ?? {};
    if (registered !== 'other') return typed;
    const own = ownContacts([...(guardians ?? []), typed])(typed);
    const before = players?.[playerGuardianIndex ?? 0];
    const isSettled = before?.email === own.email && before.mobileNumber === own.mobileNumber;
    return isSettled ? own : this.people.withOwnContact(own);
  }

  /** A club with one section has nothing to choose from. */
  private sectionsOf(person: RegistrationPerson, { registrationSettings }: OpenClub): RegistrationPerson {
    const labels = this.registrationLabels();
    const chosen =
      labels.length === 1 ? labels.map((label) => label.contactLabelId) : person.registrationLabelIds;
    const isWithParents = !!registrationSettings?.['teamParentSection'];
    return {
      ...person,
      registrationLabelIds: isWithParents ? withParentSections(chosen, labels) : chosen,
      registrationLabelId: chosen[0],
    };
  }

  private async userChecked(person: RegistrationPerson): Promise<void> {
    const regObj = this.clubRegService.getRegObj();
    if (!regObj) return;
    const players = [...regObj.players];
    players[regObj.playerGuardianIndex] = person;
    this.clubRegService.extendRegObject({ players });
    if (regObj.registered === 'myself') return this.toPage('page5');
    if (!regObj.addUser) return this.toPage('page2');
    this.clubRegService.setPlayerGuardianIndex(regObj.guardians.length);
    await this.toPage('page4');
  }
}
