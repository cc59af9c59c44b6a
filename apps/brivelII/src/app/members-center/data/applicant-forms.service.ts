import { inject, Injectable, isDevMode } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { fullName, guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationOption } from '@common/wire/registration';
import { isDeletedQuestion } from './form-questions';
import { RegistrationLinksService } from './registration-links.service';
import { signedMemberIds } from './signed-forms.service';

/**
 * Whether an applicant has signed the declarations in their form. People can also send the form without signing them.
 */
export type FormState = 'signed' | 'open';
/**
 * The state of each applicant's form, by the applicant's id. If there are no forms to sign, this is the reason: the
 * club doesn't use the form, it has no questions, or it has no declarations.
 */
export type ApplicantForms = ReadonlyMap<number, FormState> | 'unwanted' | 'noQuestions' | 'noDeclarations';

/** Checks the registration forms of people who wait to be accepted, and reminds them. */
@Injectable({ providedIn: 'root' })
export class ApplicantFormsService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly language = inject(LanguageService);
  private readonly links = inject(RegistrationLinksService);
  private readonly registration = inject(ClubRegistrationOptionsService);

  /** Finds out which applicants have signed their form. Returns undefined if a request fails. */
  async loadFormStates(): Promise<ApplicantForms | undefined> {
    const club = this.addressBook.currentClub;
    if (club.editedRegistrationOptions === 0) return 'unwanted';

    const questions = await this.registration.getClubRegistrationOptions(club, true);
    if (!questions) return undefined;

    const live = questions.filter((question) => !isDeletedQuestion(question) && question.clubOption?.isLive);
    if (!live.length) return 'noQuestions';
    if (!live.some(isDeclaration)) return 'noDeclarations';

    const answers = await this.registration.clubRegistrationOptionAnswers(-1, 'DECLARATION');
    if (!answers) return undefined;

    const values = answers.registrationOptionValues ?? [];
    const signed = signedMemberIds(values);
    return new Map(values.map(({ userAccountId: id }) => [id, signed.has(id) ? 'signed' : 'open']));
  }

  /**
   * Asks whether to remind the applicant of the form or to write them an email. Returns "email" if the caller should
   * open the email.
   */
  async askWhatToSend(applicant: Contact): Promise<'email' | undefined> {
    const way = await this.alerts.ask(
      'waitingRoom.contact',
      'waitingRoom.contactMsg',
      {
        cancel: 'Cancel',
        chase: 'waitingRoom.chaseForm',
        email: 'waitingRoom.emailApplicant',
        test: isDevMode() && location.hostname === 'localhost' ? 'Test link' : undefined,
      },
      { backdropDismiss: false },
    );
    if (way === 'chase') {
      await this.remindApplicant(applicant);
    }
    if (way === 'test') {
      await this.copyLink(applicant);
    }
    return way === 'email' ? way : undefined;
  }

  /** Reminds an applicant of the form by email. If they have a guardian, the email goes to the guardian. */
  private async remindApplicant(applicant: Contact): Promise<void> {
    const ids = guardianIdsOf(applicant, applicant.addressBookId);
    const guardians = ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    const guardian = guardians.find(({ email }) => email) ?? guardians[0];
    const name = applicant.firstName;
    const message = this.language.text(guardian ? 'waitingRoom.chaseGuardian' : 'waitingRoom.chaseNow', {
      name,
    });
    const way = await this.alerts.ask('registrationLink.chase.title', message, {
      cancel: 'Cancel',
      preview: 'paymentDueLink.previewEmail',
      send: 'waitingRoom.sendNow',
    });
    if (way === 'preview') {
      await this.links.sendPreviewToSelf();
    }
    if (way === 'send') {
      await this.links.emailLinksTo([guardian ?? applicant]);
    }
  }

  private async copyLink(applicant: Contact): Promise<void> {
    const link = await this.links.createLink(applicant.userAccountId);
    if (link) {
      await this.clipboard.write({ string: link }, fullName(applicant));
    }
  }
}

const isDeclaration = ({ type, tag }: RegistrationOption) =>
  type === 'DECLARATION' && !tag?.includes('Privacy');
