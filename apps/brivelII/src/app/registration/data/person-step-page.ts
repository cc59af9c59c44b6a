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
import {
  createDetailControls,
  createNameControls,
  fillForm,
  type PersonForm,
  readPerson,
} from './person-form';
import { ProvePersonService } from './prove-person.service';
import { StepPage } from './step-page';
import { StepPaths } from './step-paths';

/** A page that asks for a single person, and adds them to the registration when their account is checked. */
@Directive()
export abstract class PersonStepPage extends StepPage implements ViewWillLeave {
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  protected readonly personProof = inject(ProvePersonService);

  protected abstract readonly kind: 'players' | 'guardians';
  protected readonly theForm = signal(new FormGroup({}) as PersonForm);
  protected readonly registrationLabels = signal<RegistrationLabel[]>([]);

  protected showStep(club: OpenClub, regObj: RegistrationObject): void {
    const groups = this.clubRegister.getSelectableGroups();
    const form = this.createForm(club, groups.length > 1);
    const enteredPerson = this.findPersonDraft(regObj) ?? regObj[this.kind][regObj.playerGuardianIndex];
    if (enteredPerson) {
      fillForm(form, enteredPerson);
    }
    this.selectDefaults(form, club);
    this.registrationLabels.set(groups);
    this.theForm.set(form);
    this.registrationDraft.setOpenPageReader(() => ({
      person: { ...this.draftPosition(regObj), person: this.readEnteredPerson() },
    }));
  }

  private createForm({ registrationSettings }: OpenClub, mustChooseGroup: boolean): PersonForm {
    const isGuardian = this.kind === 'guardians';
    const isPostcodeRequired = !isGuardian && !!registrationSettings?.postcodeRequired;
    return new FormGroup({
      ...createNameControls({ needsEmail: isGuardian, needsPhone: isGuardian }),
      ...createDetailControls('player', isPostcodeRequired, mustChooseGroup),
    }) as PersonForm;
  }

  /** Selects the group whose link the person has followed, and the club's country, if nothing else is chosen yet. */
  private selectDefaults({ controls }: PersonForm, club: OpenClub): void {
    const { regGroup } = this.clubRegister;
    const { registrationLabelIds: groups, countryId: country } = controls;
    if (regGroup && !groups?.value.length) {
      groups?.setValue([regGroup.contactLabelId]);
    }
    const clubCountry = countries.find(({ code }) => code === club.countryCode.toUpperCase());
    const isCountryUnchanged = country?.pristine && !country.value;
    if (isCountryUnchanged && clubCountry) {
      country.setValue(clubCountry.id);
    }
  }

  ionViewWillLeave(): void {
    this.registrationDraft.keepOpenPage();
  }

  /** What the person typed before they left or reloaded this page. */
  protected findPersonDraft(regObj: RegistrationObject): RegistrationPerson | undefined {
    const { kind, index } = this.draftPosition(regObj);
    const draft = this.registrationDraft.lastPageDraft.person;
    const isForThisPerson = draft?.kind === kind && draft.index === index;
    return isForThisPerson ? draft.person : undefined;
  }

  protected readEnteredPerson(): RegistrationPerson {
    return readPerson([this.theForm()], this.clubRegister.newPerson());
  }

  /** Identifies the person on this page, to find what was typed about them. */
  private draftPosition({ playerGuardianIndex: index }: RegistrationObject) {
    return { kind: this.kind, index };
  }

  protected async back(): Promise<void> {
    const { fromPath, players = [] } = this.regObj() ?? {};
    if (fromPath) {
      await this.navigation.navigateBack(fromPath);
      return;
    }

    const hasPlayers = players.some(({ fullName }) => fullName);
    const wasOpenedFromList = this.kind === 'guardians' || hasPlayers;
    await this.goBackToStep(wasOpenedFromList ? StepPaths.familyMembers : StepPaths.whoJoins);
  }

  protected readonly continue = new Task(() => this.savePerson());

  /** Adds the person to the registration when their account is checked, and opens the next page. */
  private async savePerson(): Promise<void> {
    const club = this.voucher();
    if (!club || this.theForm().invalid) return;

    const enteredPerson = this.readEnteredPerson();
    const groups = this.registrationLabels();
    // If the club has only one group, the form doesn't ask for it.
    if (groups.length === 1) {
      enteredPerson.registrationLabelIds = groups.map((group) => group.contactLabelId);
    }
    enteredPerson.registrationLabelId = enteredPerson.registrationLabelIds[0];
    const completedPerson = await this.completePerson(enteredPerson, club);
    if (!completedPerson) return;

    const provenPerson = completedPerson.userHash
      ? completedPerson
      : await this.personProof.proveAccount(completedPerson, club);
    const showToast = (key: string) =>
      this.toasts.presentToast(`${enteredPerson.fullName}: ${this.language.text(key)}`);
    if (!provenPerson) {
      await showToast('clubRegPage3.errorValidatingUser');
      return;
    }

    const regObj = this.clubRegister.getRegObj();
    if (!regObj) return;

    const people = [...regObj[this.kind]];
    // Replaces the whole person, because an account that was proven earlier belongs to the old contact details.
    people[regObj.playerGuardianIndex] = provenPerson;
    this.clubRegister.extendRegObject({ [this.kind]: people });
    void showToast(this.kind === 'players' ? 'clubRegPage3.addSuccess' : 'clubRegPage4.guardianSuccess');
    await this.openStep(this.nextPage({ ...regObj, [this.kind]: people }));
  }

  /** Adds the details that only this page asks for. Returns undefined if the person cancels. */
  protected abstract completePerson(
    enteredPerson: RegistrationPerson,
    club: OpenClub,
  ): RegistrationPerson | undefined | Promise<RegistrationPerson | undefined>;

  /** The path of the next page. */
  protected abstract nextPage(regObj: RegistrationObject): string;
}
