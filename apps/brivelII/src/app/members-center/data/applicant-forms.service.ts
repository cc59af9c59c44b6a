import { inject, isDevMode, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { ALL_QUESTIONS, signedMemberIds } from '@app/registration/data/signed-forms.service';
import { fullName, guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationOption } from '@common/wire/registration';
import { isDeletedQuestion } from './form-questions';
import { RegistrationLinksService } from './registration-links.service';

/**
 * Whether an applicant has signed the declarations in their form. People can also send the form without signing them.
 */
export type FormState = 'signed' | 'open';
/**
 * The state of each applicant's form, by the applicant's id. If there are no forms to sign, this is the reason: the
 * club doesn't use the form, it has no questions, or it has no declarations to sign.
 */
export type ApplicantForms = ReadonlyMap<number, FormState> | 'unwanted' | 'noQuestions' | 'noDeclarations';

/** Checks the registration forms of people who wait to be accepted, and reminds them. */
@Service()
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
    const usesForm = club.editedRegistrationOptions !== 0;
    if (!usesForm) return 'unwanted';

    const questions = await this.registration.reloadClubRegistrationOptions(club);
    if (!questions) return undefined;

    const liveQuestions = questions.filter(
      (question) => !isDeletedQuestion(question) && question.clubOption?.isLive,
    );
    if (!liveQuestions.length) return 'noQuestions';
    if (!liveQuestions.some(isDeclaration)) return 'noDeclarations';

    const response = await this.registration.clubRegistrationOptionAnswers(ALL_QUESTIONS, 'DECLARATION');
    if (!response) return undefined;

    const answers = response.registrationOptionValues ?? [];
    const signedIds = signedMemberIds(answers);
    return new Map(
      answers.map(({ userAccountId }) => [userAccountId, signedIds.has(userAccountId) ? 'signed' : 'open']),
    );
  }

  /**
   * Asks whether to remind the applicant of the form or to write them an email. Returns "email" if the caller should
   * open the email.
   */
  async askWhatToSend(applicant: Contact): Promise<'email' | undefined> {
    const isLocalDevelopment = isDevMode() && location.hostname === 'localhost';
    const choice = await this.alerts.ask(
      'waitingRoom.contact',
      'waitingRoom.contactMsg',
      {
        cancel: 'Cancel',
        chase: 'waitingRoom.chaseForm',
        email: 'waitingRoom.emailApplicant',
        test: isLocalDevelopment ? 'Test link' : undefined,
      },
      { backdropDismiss: false },
    );
    if (choice === 'chase') {
      await this.remindApplicant(applicant);
    }
    if (choice === 'test') {
      await this.copyLink(applicant);
    }
    return choice === 'email' ? choice : undefined;
  }

  /** Reminds an applicant of the form by email. If they have a guardian, the email goes to the guardian. */
  private async remindApplicant(applicant: Contact): Promise<void> {
    const guardianIds = guardianIdsOf(applicant, applicant.addressBookId);
    const guardians = guardianIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    const guardian = guardians.find(({ email }) => email) ?? guardians[0];
    const messageKey = guardian ? 'waitingRoom.chaseGuardian' : 'waitingRoom.chaseNow';
    const message = this.language.text(messageKey, { name: applicant.firstName });
    const choice = await this.alerts.ask('registrationLink.chase.title', message, {
      cancel: 'Cancel',
      preview: 'paymentDueLink.previewEmail',
      send: 'waitingRoom.sendNow',
    });
    if (choice === 'preview') {
      await this.links.sendPreviewToSelf();
    }
    if (choice === 'send') {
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
