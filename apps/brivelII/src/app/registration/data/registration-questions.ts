import { inject } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isTemplateClub } from '@common/registration-options';
import { allowsPhotos, hasMedicalInfo } from '@common/registration-questions';
import { HOUR_MS } from '@common/time';
import type { ContactAddress } from '@common/wire/contacts';
import type {
  ClubRegistrationOption,
  RegistrationAgeGroup,
  RegistrationMethods,
  RegistrationOption,
} from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { Reply } from '@common/wire/wire';

/** Several screens that ask within this time share an answer. */
const SHARED = 3000;
/** For so long answers that were fetched ahead are new enough. */
const AT_HAND = HOUR_MS;

/** What a club decides about its questions by one request each. */
type Switch = 'clubRegistrationOptionLive' | 'registrationOptionLive';
type Deletion = 'deleteClubRegistrationOption' | 'deleteRegistrationOption';

/** The club's questions and their answers, as the server has them. Reach it through `ClubRegistrationOptionsService`. */
export abstract class RegistrationQuestions {
  protected readonly addressBook = inject(AddressBookService);
  private readonly bsms = inject(SocketSubjectCacheService);
  protected readonly clubs = inject(ClubService);
  protected readonly toasts = inject(ToastService);
  protected readonly wss = inject(WebsocketService);
  /** By member, for where there is no network. In memory only: they may say what somebody is allergic to. */
  private readonly held =
    this.clubs.createClubState<Map<number, { questions: RegistrationOption[]; since: number }>>();

  /** With the answers of a member, or without any. False after a failure, which the person is told of. */
  async getClubRegistrationOptions(
    club: ClubRecord,
    force = false,
    targetUserAccountId = -1,
  ): Promise<RegistrationOption[] | false> {
    try {
      return await this.ask(club, targetUserAccountId, force);
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions');
    }
  }

  /** What the app last heard of a member's answers since it was opened. */
  heldAnswers(userAccountId: number): RegistrationOption[] | undefined {
    return this.held.value?.get(userAccountId)?.questions;
  }

  /** Fetches them ahead, one member after the other, for who looks after these people where there may be no network. */
  async keepAtHand(userAccountIds: readonly number[]): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const edited = club.editedRegistrationOptions ?? -1;
    if (edited < 1) return;
    for (const id of userAccountIds) {
      const { since = 0 } = this.held.value?.get(id) ?? {};
      if (since > Math.max(edited, Date.now() - AT_HAND)) continue;
      try {
        await this.ask(club, id);
      } catch (error) {
        if (!(error instanceof RequestError)) throw error;
        // Of somebody they aren't told: the others may be theirs all the same.
        if (error.reason !== 'refused') return;
      }
      if (this.clubs.getCurrentClub().club !== club.club) return;
    }
  }

  private async ask(
    club: ClubRecord,
    targetUserAccountId: number,
    force = false,
  ): Promise<RegistrationOption[]> {
    const { dravoVoucherId } = club;
    const fields = { dravoVoucherId, sensitive: true as const, targetUserAccountId };
    const key = `${dravoVoucherId}_${targetUserAccountId}`;
    const answer = await this.bsms.request('clubRegistrationOptions', fields, key, force ? 0 : SHARED);
    const options = answer.registrationOptions;
    // A club without questions of its own is offered the product's, as far as they are switched on.
    const questions = isTemplateClub(club)
      ? options
      : options.filter(({ clubOption, isLive }) => clubOption || isLive);
    if (targetUserAccountId > 0 && this.clubs.getCurrentClub().club === club.club) {
      const held = this.held.value ?? new Map<number, { questions: RegistrationOption[]; since: number }>();
      held.set(targetUserAccountId, { questions, since: Date.now() });
      if (!this.held.value) {
        this.held.next(held);
      }
    }
    return questions;
  }

  /** What the product suggests to every club. */
  async getBrivelOptions(force = false): Promise<RegistrationOption[] | false> {
    const fields = { dravoVoucherId: -1, sensitive: true as const, targetUserAccountId: -1 };
    try {
      const answer = await this.bsms.request(
        'clubRegistrationOptions',
        fields,
        'product',
        force ? 0 : SHARED,
      );
      return answer.registrationOptions;
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions');
    }
  }

  /** False when it could not be saved, like all changes here; the person is told why. */
  async saveRegistrationOption(registrationOption: RegistrationOption): Promise<RegistrationOption | false> {
    try {
      const saved = await this.wss.request('saveRegistrationOption', { registrationOption });
      return saved.registrationOption;
    } catch (error) {
      return this.failed(error, 'socketErrors.errorSavingRegOption');
    }
  }

  /** Takes up a question that the product suggests. */
  async linkRegistrationOption(
    registrationOptionId: number,
    required: boolean,
    ageGroup: RegistrationAgeGroup,
  ): Promise<RegistrationOption | false> {
    const wish = { registrationOptionId, required, ageGroup };
    const answer = await toastOnError(this.toasts, this.wss.request('linkRegistrationOption', wish));
    return answer && answer.registrationOption;
  }

  /** Answers with what the club decides about the question now; with nothing for one of the product. */
  async toggleLive<M extends Switch>(
    method: M,
    fields: RegistrationMethods[M]['request'],
    toasts: Pick<ToastService, 'presentToast'> = this.toasts,
  ): Promise<ClubRegistrationOption | undefined | false> {
    const answer = await toastOnError(toasts, this.wss.request<Switch>(method, fields));
    return answer && answer.clubRegistrationOption;
  }

  /** Answers with all of the club's questions in their new order. */
  async reorder(
    clubOption: RegistrationMethods['reorderClubRegistrationOption']['request']['clubOption'],
  ): Promise<RegistrationOption[] | false> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('reorderClubRegistrationOption', { clubOption }),
    );
    return answer && answer.registrationOptions;
  }

  async doDelete(method: Deletion, clubRegistrationOptionId: number): Promise<boolean> {
    const wish = { clubRegistrationOptionId, isDeleted: true } as const;
    return !!(await toastOnError(this.toasts, this.wss.request<Deletion>(method, wish)));
  }

  /** Brings back a member who was inactive. */
  async activate(targetUserAccountId: number): Promise<boolean> {
    const wish = { targetUserAccountId, active: true, notifyAll: true };
    return !!(await toastOnError(this.toasts, this.wss.request('activateUser', wish)));
  }

  /** What all members answered to a question, or with -1 to all of a type. False after a failure. */
  async clubRegistrationOptionAnswers(
    clubRegistrationOptionId = -1,
    type: string,
    clubSeasonId = -1,
  ): Promise<Reply<'clubRegistrationOptionAnswers'> | false> {
    try {
      const wish = { clubRegistrationOptionId, type, clubSeasonId };
      return await this.wss.request('clubRegistrationOptionAnswers', wish);
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions');
    }
  }

  /** Saves the answer that a question carries. False when it could not, which the person is told. */
  async saveRegAnswer(
    registrationOption: RegistrationOption,
    isUnchanged = false,
    { club }: Pick<ClubRecord, 'club'> = this.clubs.getCurrentClub(),
  ): Promise<RegistrationOption | false> {
    const id = `refused-${registrationOption.registrationOptionId}-${registrationOption.value?.userAccountId}`;
    // Its "Try again" would bring back the older answer.
    void this.toasts.dismiss(id);
    try {
      const saved = await this.wss.request(
        'answerRegistrationOption',
        { registrationOption, isUnchanged },
        club ? { club } : {},
      );
      const { dravoVoucherId, value } = registrationOption;
      // Who asks from now on wants this answer, too.
      this.bsms.getSubject('clubRegistrationOptions', `${dravoVoucherId}_${value?.userAccountId}`).lastStart =
        0;
      const { kept } = saved.registrationOption;
      const isOther =
        value?.textValue === undefined
          ? !!kept?.booleanValue !== !!value?.booleanValue
          : kept?.textValue !== value.textValue;
      if (kept && isOther && !isUnchanged) {
        void this.toasts.presentToast('regForms.kept');
      }
      return saved.registrationOption;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'signedOut') return false;
      // The person may be on another page by now, or in another club.
      const go = () => this.saveRegAnswer(registrationOption, isUnchanged, { club });
      void this.toasts.presentToast('socketErrors.errorSavingAnswer', registrationOption.title, {
        text: 'Try again',
        go,
        id,
      });
      return false;
    }
  }

  /** Marks the member when an answer tells something medical. The mark stays. */
  async checkAndUpdateMedical(question: RegistrationOption): Promise<boolean> {
    if (!hasMedicalInfo(question)) return true;
    return this.mark(question, 'hasMedicalData', true);
  }

  /** Brings a yes or no into the member's record. */
  async checkAndUpdateUserPref(question: RegistrationOption, field: 'photoPermission'): Promise<boolean> {
    const allowed = allowsPhotos(question, question.value);
    return allowed === undefined || this.mark(question, field, allowed);
  }

  private async mark(
    { value }: RegistrationOption,
    field: 'hasMedicalData' | 'photoPermission',
    is: boolean,
  ): Promise<boolean> {
    const address: ContactAddress | undefined = this.addressBook.getContactSync(
      value?.userAccountId ?? 0,
    )?.address;
    if (!value || !address || !!address[field] === is) return true;
    const saved = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: value.userAccountId,
      updateFields: { address: { [field]: is } },
    });
    return !!saved;
  }

  protected failed(error: unknown, text: string): false {
    if (!(error instanceof RequestError)) throw error;
    if (isWorthReporting(error)) {
      void this.toasts.presentToast(text);
    }
    return false;
  }
}
