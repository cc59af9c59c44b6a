import { Directive, inject, signal } from '@angular/core';
import { FormGroup } from '@angular/forms';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { Task } from '@app/shared/task';
import { countries } from '@common/countries';
import type {
  OpenClub,
  RegistrationLabel,
  RegistrationObject,
  RegistrationPerson,
} from '@common/wire/registration';
import type { ViewWillLeave } from '@ionic/angular';
import { detailControls, fillForm, nameControls, type PersonForm, toPerson } from './person-form';
import { ProvePersonService } from './prove-person.service';
import { StepPage } from './step-page';

/** A page that asks for a single person, and adds them to the registration when their account is checked. */
@Directive()
export abstract class PersonStepPage extends StepPage implements ViewWillLeave {
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  protected readonly people = inject(ProvePersonService);

  protected abstract readonly kind: 'players' | 'guardians';
  protected readonly theForm = signal(new FormGroup({}) as PersonForm);
  protected readonly registrationLabels = signal<RegistrationLabel[]>([]);

  protected entered(club: OpenClub, regObj: RegistrationObject): void {
    const labels = this.register.offered();
    const isGuardian = this.kind === 'guardians';
    const postcodeRequired = !isGuardian && !!club.registrationSettings?.postcodeRequired;
    const form = new FormGroup({
      ...nameControls(isGuardian, isGuardian),
      ...detailControls('player', postcodeRequired, labels.length > 1),
    }) as PersonForm;
    const known = this.begun(regObj) ?? regObj[this.kind][regObj.playerGuardianIndex];
    if (known) {
      fillForm(form, known);
    }
    const { regGroup } = this.register;
    const { registrationLabelIds: groups, countryId: country } = form.controls;
    if (regGroup && !groups?.value.length) {
      groups?.setValue([regGroup.contactLabelId]);
    }
    // Selects the club's country, unless the person has already chosen another one.
    const home = countries.find(({ code }) => code === club.countryCode.toUpperCase());
    if (country?.pristine && !country.value && home) {
      country.setValue(home.id);
    }
    this.registrationLabels.set(labels);
    this.theForm.set(form);
    this.kept.follow(() => ({ person: { ...this.place(regObj), person: this.typed() } }));
  }

  ionViewWillLeave(): void {
    this.kept.leave();
  }

  /** What the person typed before they left or reloaded this page. */
  protected begun(regObj: RegistrationObject): RegistrationPerson | undefined {
    const { kind, index } = this.place(regObj);
    const { person } = this.kept.typed;
    return person?.kind === kind && person.index === index ? person.person : undefined;
  }

  protected typed(): RegistrationPerson {
    return toPerson([this.theForm()], this.register.newPerson());
  }

  private place({ playerGuardianIndex: index }: RegistrationObject) {
    return { kind: this.kind, index };
  }

  protected async back(): Promise<void> {
    const { fromPath, players = [] } = this.regObj() ?? {};
    const isListed = this.kind === 'guardians' || players.some(({ fullName }) => fullName);
    if (fromPath) {
      await this.navigation.navigateBack(fromPath);
    } else {
      await this.backTo(isListed ? 'page2' : 'page1');
    }
  }

  protected readonly continue = new Task(async () => {
    const club = this.voucher();
    if (!club || this.theForm().invalid) return;

    const typed = this.typed();
    const labels = this.registrationLabels();
    // If the club has only one group, the form doesn't ask for it.
    if (labels.length === 1) {
      typed.registrationLabelIds = labels.map((label) => label.contactLabelId);
    }
    typed.registrationLabelId = typed.registrationLabelIds[0];
    const own = await this.completed(typed, club);
    if (!own) return;

    const person = own.userHash ? own : await this.people.prove(own, club);
    const say = (key: string) => this.toasts.presentToast(`${typed.fullName}: ${this.language.text(key)}`);
    if (!person) return say('clubRegPage3.errorValidatingUser');

    const regObj = this.register.getRegObj();
    if (!regObj) return;

    const known = [...regObj[this.kind]];
    // Replaces the whole person, because an account that was proven earlier belongs to the old contact details.
    known[regObj.playerGuardianIndex] = person;
    this.register.extendRegObject({ [this.kind]: known });
    void say(this.kind === 'players' ? 'clubRegPage3.addSuccess' : 'clubRegPage4.guardianSuccess');
    await this.toPage(this.next({ ...regObj, [this.kind]: known }));
  });

  /** Adds the details that only this step asks for. Returns undefined if the person cancels. */
  protected abstract completed(
    typed: RegistrationPerson,
    club: OpenClub,
  ): RegistrationPerson | undefined | Promise<RegistrationPerson | undefined>;

  /** The path of the next page. */
  protected abstract next(regObj: RegistrationObject): string;
}
