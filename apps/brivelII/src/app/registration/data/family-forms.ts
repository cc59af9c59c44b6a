import { FormGroup } from '@angular/forms';
import { countries } from '@common/countries';
import type { OpenClub, RegistrationPerson } from '@common/wire/registration';
import type { FamilyRole, JoiningFamily } from './joining-family';
import {
  createDetailControls,
  createNameControls,
  createRelationshipControl,
  fillForm,
  type PersonControls,
  type PersonForm,
  readPerson,
} from './person-form';
import { isJunior } from './prove-person.service';

/** Creates, fills and reads the forms for the people of a registration. */
export class FamilyForms {
  constructor(
    private readonly family: JoiningFamily,
    private readonly club: OpenClub,
    /** The id of the group whose link the person has followed. */
    private readonly preselectedGroupId: number | undefined,
    private readonly newPerson: () => RegistrationPerson,
  ) {}

  /** Fills in what a new person probably has in common with their family. */
  fillInFamilyDetails(form: PersonForm, role: FamilyRole): void {
    const players = this.family.players();
    if (role === 'guardians') {
      const countryId = players[0]?.countryId;
      if (countryId) {
        form.controls.countryId?.setValue(countryId);
      }
      return;
    }

    // Brothers and sisters usually have the same last name, even in countries where people have two.
    const sibling = players.filter(isJunior).at(-1);
    if (sibling) {
      form.controls.lastName?.setValue(sibling.lastName);
    }
  }

  createSecondPersonForm(role: FamilyRole): PersonForm {
    const isGuardian = role === 'guardians';
    const controls: PersonControls = {
      ...createNameControls({ needsEmail: isGuardian, needsPhone: isGuardian }),
      ...this.createDetailsForm(isGuardian ? 'guardian' : 'player').controls,
    };
    // A guardian who was already known hasn't entered their relationship to the child. So the child's form asks for it.
    const [guardian] = this.family.guardians();
    const isRelationshipMissing = !!guardian && !guardian.relationshipToPlayer;
    if (role === 'players' && isRelationshipMissing) {
      Object.assign(controls, createRelationshipControl());
    }
    return new FormGroup(controls) as PersonForm;
  }

  createRegistrantNameForm(): PersonForm {
    return new FormGroup(createNameControls({ needsEmail: true, needsPhone: false })) as PersonForm;
  }

  createRegistrantDetailsForm(): PersonForm {
    return this.createDetailsForm(this.family.isGuardian() ? 'guardian' : 'player');
  }

  private createDetailsForm(role: 'player' | 'guardian'): PersonForm {
    const { registrationSettings, countryCode } = this.club;
    const isPostcodeRequired = !!registrationSettings?.postcodeRequired;
    const mustChooseGroup = this.family.labels().length > 1;
    const form = new FormGroup(createDetailControls(role, isPostcodeRequired, mustChooseGroup)) as PersonForm;
    const clubCountry = countries.find(({ code }) => code === countryCode?.toUpperCase());
    form.controls.countryId?.setValue(clubCountry?.id ?? null);
    // Selects the group whose link the person has followed. They can choose another one.
    if (this.preselectedGroupId) {
      form.controls.registrationLabelIds?.setValue([this.preselectedGroupId]);
    }
    return form;
  }

  /** Fills in a form. Groups that no longer accept new members are left out, and have to be chosen again. */
  fillPersonForm(form: PersonForm, person: RegistrationPerson): void {
    const selectableIds = this.family.selectableGroupIds();
    const groupIds = person.registrationLabelIds.filter((id) => selectableIds.has(id));
    fillForm(form, person);
    form.controls.registrationLabelIds?.setValue(groupIds);
  }

  readPersonFromForms(forms: PersonForm[]): RegistrationPerson {
    const person = readPerson(forms, this.newPerson());
    const hasGroupField = forms.some(({ controls }) => controls.registrationLabelIds);
    const [firstGroup, ...otherGroups] = this.family.labels();
    if (!hasGroupField || !firstGroup || otherGroups.length) return person;

    // If the club has only one group, everybody joins it.
    const { contactLabelId } = firstGroup;
    return { ...person, registrationLabelIds: [contactLabelId], registrationLabelId: contactLabelId };
  }
}
