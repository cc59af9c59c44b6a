import { inject } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isTemplateClub } from '@common/registration-options';
import { addedTo, allowsPhotos, hasMedicalInfo } from '@common/registration-questions';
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

/** If several pages request the questions within this time, only one request is sent. */
const CACHE_DURATION_MS = 3000;
/** How long answers that were loaded in advance are used before they are loaded again. */
const PRELOADED_ANSWERS_LIFETIME_MS = HOUR_MS;

/** The questions with the answers of one member. */
interface LoadedAnswers {
  questions: RegistrationOption[];
  loadedAt: number;
}

/** Requests that switch a question on or off, for the club or for all clubs. */
type ToggleRequest = 'clubRegistrationOptionLive' | 'registrationOptionLive';
type DeleteRequest = 'deleteClubRegistrationOption' | 'deleteRegistrationOption';

/** Loads and changes a club's questions and the answers to them. Use it through `ClubRegistrationOptionsService`. */
export abstract class RegistrationQuestions {
  protected readonly addressBook = inject(AddressBookService);
  private readonly cache = inject(SocketSubjectCacheService);
  protected readonly clubs = inject(ClubService);
  protected readonly toasts = inject(ToastService);
  protected readonly socket = inject(WebsocketService);
  /**
   * The answers of members, for times without a connection. They are kept only in memory, because they can contain
   * medical data.
   */
  private readonly loadedAnswers = this.clubs.createClubState<Map<number, LoadedAnswers>>();

  /**
   * Loads the questions, with the answers of a member if there is an id. If this fails, it shows the error and returns
   * false.
   */
  async getClubRegistrationOptions(
    club: ClubRecord,
    force = false,
    targetUserAccountId = -1,
  ): Promise<RegistrationOption[] | false> {
    try {
      return await this.loadQuestions(club, targetUserAccountId, force);
    } catch (error) {
      return this.reportFailure(error, 'socketErrors.registationOptions');
    }
  }

  /** Does the same, but doesn't use questions and answers that were loaded a short time ago. */
  reloadClubRegistrationOptions(
    club: ClubRecord,
    targetUserAccountId?: number,
  ): Promise<RegistrationOption[] | false> {
    return this.getClubRegistrationOptions(club, true, targetUserAccountId);
  }

  /** A member's answers as they were last loaded since the app was opened. */
  lastLoadedAnswers(userAccountId: number): RegistrationOption[] | undefined {
    return this.loadedAnswers.value?.get(userAccountId)?.questions;
  }

  /** Loads the answers of several members in advance, for managers who will be somewhere without a connection. */
  async preloadAnswers(userAccountIds: readonly number[]): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const questionsEditedAt = club.editedRegistrationOptions ?? -1;
    if (questionsEditedAt < 1) return;

    for (const id of userAccountIds) {
      const loadedAt = this.loadedAnswers.value?.get(id)?.loadedAt ?? 0;
      const oldestAccepted = Math.max(questionsEditedAt, Date.now() - PRELOADED_ANSWERS_LIFETIME_MS);
      if (loadedAt > oldestAccepted) continue;

      try {
        await this.loadQuestions(club, id);
      } catch (error) {
        if (!(error instanceof RequestError)) throw error;
        // The manager may not see the answers of this member, but perhaps those of the next ones.
        if (error.reason !== 'refused') return;
      }
      const hasClubChanged = this.clubs.getCurrentClub().club !== club.club;
      if (hasClubChanged) return;
    }
  }

  private async loadQuestions(
    club: ClubRecord,
    targetUserAccountId: number,
    force = false,
  ): Promise<RegistrationOption[]> {
    const { dravoVoucherId } = club;
    const fields = { dravoVoucherId, sensitive: true as const, targetUserAccountId };
    const cacheKey = `${dravoVoucherId}_${targetUserAccountId}`;
    const cacheDuration = force ? 0 : CACHE_DURATION_MS;
    const reply = await this.cache.request('clubRegistrationOptions', fields, cacheKey, cacheDuration);
    const allQuestions = reply.registrationOptions;
    // Clubs without their own questions get Brivel's suggestions, but only those that are switched on.
    const questions = isTemplateClub(club)
      ? allQuestions
      : allQuestions.filter(({ clubOption, isLive }) => clubOption || isLive);
    const isCurrentClub = this.clubs.getCurrentClub().club === club.club;
    if (targetUserAccountId > 0 && isCurrentClub) {
      this.rememberAnswers(targetUserAccountId, questions);
    }
    return questions;
  }

  private rememberAnswers(userAccountId: number, questions: RegistrationOption[]): void {
    const loadedAnswers = this.loadedAnswers.value ?? new Map<number, LoadedAnswers>();
    loadedAnswers.set(userAccountId, { questions, loadedAt: Date.now() });
    if (!this.loadedAnswers.value) {
      this.loadedAnswers.next(loadedAnswers);
    }
  }

  /** The questions that Brivel suggests to all clubs. */
  async getBrivelOptions(force = false): Promise<RegistrationOption[] | false> {
    const fields = { dravoVoucherId: -1, sensitive: true as const, targetUserAccountId: -1 };
    const cacheDuration = force ? 0 : CACHE_DURATION_MS;
    try {
      const reply = await this.cache.request('clubRegistrationOptions', fields, 'product', cacheDuration);
      return reply.registrationOptions;
    } catch (error) {
      return this.reportFailure(error, 'socketErrors.registationOptions');
    }
  }

  reloadBrivelOptions(): Promise<RegistrationOption[] | false> {
    return this.getBrivelOptions(true);
  }

  /** Saves a question. Like all changes in this class, it returns false if it fails, and shows the reason. */
  async saveRegistrationOption(registrationOption: RegistrationOption): Promise<RegistrationOption | false> {
    try {
      const saved = await this.socket.request('saveRegistrationOption', { registrationOption });
      return saved.registrationOption;
    } catch (error) {
      return this.reportFailure(error, 'socketErrors.errorSavingRegOption');
    }
  }

  /** Adds one of Brivel's suggested questions to those of the club. */
  async linkRegistrationOption(
    registrationOptionId: number,
    required: boolean,
    ageGroup: RegistrationAgeGroup,
  ): Promise<RegistrationOption | false> {
    const fields = { registrationOptionId, required, ageGroup };
    const reply = await toastOnError(this.toasts, this.socket.request('linkRegistrationOption', fields));
    return reply ? reply.registrationOption : false;
  }

  /**
   * Switches a question on or off. Returns the club's settings for it, or undefined for one of Brivel's suggestions.
   */
  async toggleLive<M extends ToggleRequest>(
    method: M,
    fields: RegistrationMethods[M]['request'],
    toasts: Pick<ToastService, 'presentToast'> = this.toasts,
  ): Promise<ClubRegistrationOption | undefined | false> {
    const reply = await toastOnError(toasts, this.socket.request<ToggleRequest>(method, fields));
    return reply ? reply.clubRegistrationOption : false;
  }

  /** Moves a question. Returns all questions of the club in their new order. */
  async reorder(
    clubOption: RegistrationMethods['reorderClubRegistrationOption']['request']['clubOption'],
  ): Promise<RegistrationOption[] | false> {
    const request = this.socket.request('reorderClubRegistrationOption', { clubOption });
    const reply = await toastOnError(this.toasts, request);
    return reply ? reply.registrationOptions : false;
  }

  async doDelete(method: DeleteRequest, clubRegistrationOptionId: number): Promise<boolean> {
    const fields = { clubRegistrationOptionId, isDeleted: true } as const;
    const reply = await toastOnError(this.toasts, this.socket.request<DeleteRequest>(method, fields));
    return !!reply;
  }

  /** Makes an inactive member active again. */
  async activate(targetUserAccountId: number): Promise<boolean> {
    const fields = { targetUserAccountId, active: true, notifyAll: true };
    const reply = await toastOnError(this.toasts, this.socket.request('activateUser', fields));
    return !!reply;
  }

  /** The answers of all members to a question, or with -1 to all questions of a type. Returns false if this fails. */
  async clubRegistrationOptionAnswers(
    clubRegistrationOptionId = -1,
    type: string,
    clubSeasonId = -1,
  ): Promise<Reply<'clubRegistrationOptionAnswers'> | false> {
    const fields = { clubRegistrationOptionId, type, clubSeasonId };
    try {
      return await this.socket.request('clubRegistrationOptionAnswers', fields);
    } catch (error) {
      return this.reportFailure(error, 'socketErrors.registationOptions');
    }
  }

  /** Saves the answer in `registrationOption.value`. If this fails, it shows an error and returns false. */
  async saveRegAnswer(
    registrationOption: RegistrationOption,
    isUnchanged = false,
    { club }: Pick<ClubRecord, 'club'> = this.clubs.getCurrentClub(),
  ): Promise<RegistrationOption | false> {
    const { registrationOptionId, value } = registrationOption;
    const errorToastId = `refused-${registrationOptionId}-${value?.userAccountId}`;
    // The error of an earlier attempt has to go, because its button "Try again" would send the older answer.
    void this.toasts.dismiss(errorToastId);
    try {
      const fields = { registrationOption, isUnchanged };
      const reply = await this.socket.request('answerRegistrationOption', fields, club ? { club } : {});
      this.expireCachedQuestions(registrationOption);
      if (!isUnchanged && isOtherAnswerKept(registrationOption, reply.registrationOption)) {
        void this.toasts.presentToast('regForms.kept');
      }
      return reply.registrationOption;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'signedOut') return false;

      // The error is a toast with a button, because the person may have opened another page or club in the meantime.
      void this.toasts.presentToast('socketErrors.errorSavingAnswer', registrationOption.title, {
        text: 'Try again',
        action: () => this.saveRegAnswer(registrationOption, isUnchanged, { club }),
        id: errorToastId,
      });
      return false;
    }
  }

  /** Makes the next page load the questions again, because the cached ones lack the new answer. */
  private expireCachedQuestions({ dravoVoucherId, value }: RegistrationOption): void {
    const cacheKey = `${dravoVoucherId}_${value?.userAccountId}`;
    this.cache.getSubject('clubRegistrationOptions', cacheKey).lastStart = 0;
  }

  /** If the answer contains medical information, marks the member accordingly. The mark is never removed. */
  async checkAndUpdateMedical(question: RegistrationOption): Promise<boolean> {
    return hasMedicalInfo(question) ? this.updateMemberField(question, 'hasMedicalData', true) : true;
  }

  /** Copies the answer to a question about photos to the member's own data. */
  async checkAndUpdateUserPref(question: RegistrationOption, field: 'photoPermission'): Promise<boolean> {
    const isAllowed = allowsPhotos(question, question.value);
    return isAllowed === undefined ? true : this.updateMemberField(question, field, isAllowed);
  }

  /** Changes a field of the member whom the answer is about. Returns false if it couldn't be saved. */
  private async updateMemberField(
    { value: answer }: RegistrationOption,
    field: 'hasMedicalData' | 'photoPermission',
    newValue: boolean,
  ): Promise<boolean> {
    const member = this.addressBook.getContactSync(answer?.userAccountId ?? 0);
    const address: ContactAddress | undefined = member?.address;
    if (!answer || !address) return true;

    const isUpToDate = !!address[field] === newValue;
    if (isUpToDate) return true;

    const saved = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: answer.userAccountId,
      updateFields: { address: { [field]: newValue } },
    });
    return !!saved;
  }

  /** Shows an error if a request has failed. Returns false, which is the result of the failed method. */
  protected reportFailure(error: unknown, text: string): false {
    if (!(error instanceof RequestError)) throw error;
    if (isWorthReporting(error)) {
      void this.toasts.presentToast(text);
    }
    return false;
  }
}

/** Children can't change some answers of their parents. Returns true if the server has kept such an answer. */
function isOtherAnswerKept(
  { value, kept: earlierAnswer }: RegistrationOption,
  { kept }: RegistrationOption,
): boolean {
  if (!kept) return false;
  if (value?.textValue !== undefined) {
    const addition = addedTo(earlierAnswer?.textValue ?? '', value.textValue);
    // The server writes the child's name before what the child has added.
    const isAdded = !!addition && !!kept.textValue?.endsWith(addition);
    return !isAdded && kept.textValue !== value.textValue;
  }
  return !!kept.booleanValue !== !!value?.booleanValue;
}
