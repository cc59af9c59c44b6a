import { isTemplateClub } from '@common/registration-options';
import type {
  ClubRegistrationOption,
  RegistrationMethods,
  RegistrationOption,
} from '@common/wire/registration';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { matchesId } from '../record-access';
import { createClubOption, questionsAndAnswersOf, suggestedQuestionsFor } from './questions';

/** Handlers with which administrators edit the questions of their club’s registration form. */
export const questionHandlers: Handlers<RegistrationMethods> = {
  saveRegistrationOption: ({ registrationOption }, session) => {
    // This cast is safe: the ids in the question are only compared with those of this club’s own questions.
    const question = registrationOption as unknown as RegistrationOption;
    const { dravoVoucherId, title, description } = question;
    refuseUnless(title.trim() || description?.trim(), 'A question needs a text');
    const isForAllClubs = dravoVoucherId < 1;
    const savedQuestion = isForAllClubs
      ? saveSuggestedQuestion(session, question)
      : saveClubQuestion(session, question);
    return { registrationOption: savedQuestion };
  },

  linkRegistrationOption: ({ registrationOptionId, required, ageGroup }, session) => {
    const isCopyOfSuggestion = (question: RegistrationOption) =>
      matchesId(registrationOptionId, suggestionIds.get(question) ?? 0);
    const clubQuestion = editableQuestions(session).find(isCopyOfSuggestion);
    refuseUnless(clubQuestion?.clubOption, 'We can’t find this question');
    Object.assign(clubQuestion.clubOption, { required, ageGroup, isLive: true, edited: Date.now() });
    markFormAsEdited(session);
    return { registrationOption: clubQuestion };
  },

  reorderClubRegistrationOption: ({ clubOption: { clubRegistrationOptionId, orderIndex } }, session) => {
    const questions = editableQuestions(session);
    const currentIndex = questions.findIndex(({ clubOption }) =>
      matchesId(clubRegistrationOptionId, clubOption?.clubRegistrationOptionId ?? 0),
    );
    const newIndex = questions.findIndex(({ clubOption }) => clubOption?.orderIndex === orderIndex);
    if (currentIndex >= 0 && newIndex >= 0) {
      const movedQuestions = questions.splice(currentIndex, 1);
      questions.splice(newIndex, 0, ...movedQuestions);
    }
    for (const [index, { clubOption }] of questions.entries()) {
      if (clubOption) {
        clubOption.orderIndex = index;
      }
    }
    markFormAsEdited(session);
    return { registrationOptions: questions };
  },

  clubRegistrationOptionLive: ({ clubRegistrationOptionId, isLive }, session) => ({
    clubRegistrationOption: updateClubOption(session, clubRegistrationOptionId, { isLive }),
  }),
  deleteClubRegistrationOption: ({ clubRegistrationOptionId }, session) => ({
    clubRegistrationOption: updateClubOption(session, clubRegistrationOptionId, { deleted: Date.now() }),
  }),

  registrationOptionLive: ({ registrationOptionId, isLive }, session) => {
    updateSuggestedQuestion(session, registrationOptionId, { isLive });
    return {};
  },
  deleteRegistrationOption: ({ clubRegistrationOptionId }, session) => ({
    registrationOption: updateSuggestedQuestion(session, clubRegistrationOptionId, { deleted: Date.now() }),
  }),
};

/** For each question that a club copied from the suggestions, the id of the suggestion. */
const suggestionIds = new WeakMap<RegistrationOption, number>();

/** Saves a question that is suggested to all clubs. */
function saveSuggestedQuestion(session: Session, question: RegistrationOption): RegistrationOption {
  const suggestedQuestions = editableSuggestedQuestions(session);
  const previousQuestion = suggestedQuestions.find(
    ({ registrationOptionId }) => registrationOptionId === question.registrationOptionId,
  );
  const savedQuestion: RegistrationOption = {
    isLive: true,
    ...question,
    registrationOptionId:
      previousQuestion?.registrationOptionId ?? session.world.nextId('registrationOption'),
    dravoVoucherId: 0,
    deleted: -1,
    clubOption: null,
    value: null,
  };
  replaceOrAdd(suggestedQuestions, previousQuestion, savedQuestion);
  return savedQuestion;
}

/**
 * Saves a question of the club’s own form. The question can also have the id of the suggestion that it was copied from.
 */
function saveClubQuestion(session: Session, question: RegistrationOption): RegistrationOption {
  const clubQuestions = editableQuestions(session);
  const previousQuestion = clubQuestions.find((clubQuestion) => {
    const possibleIds = [clubQuestion.registrationOptionId, suggestionIds.get(clubQuestion)];
    return possibleIds.includes(question.registrationOptionId);
  });
  // Another administrator may have just deleted this question. Saving it would bring it back.
  const isDeleted = (previousQuestion?.clubOption?.deleted ?? -1) >= 0;
  refuseUnless(!isDeleted, 'This question has been deleted');

  const savedQuestion = createClubQuestion(session, question, clubQuestions.length, previousQuestion);
  replaceOrAdd(clubQuestions, previousQuestion, savedQuestion);
  markFormAsEdited(session);
  return savedQuestion;
}

/** Replaces a question in a list. If there is no previous question, adds the new one at the end. */
function replaceOrAdd(
  questions: RegistrationOption[],
  previousQuestion: RegistrationOption | undefined,
  newQuestion: RegistrationOption,
): void {
  if (previousQuestion) {
    questions[questions.indexOf(previousQuestion)] = newQuestion;
  } else {
    questions.push(newQuestion);
  }
}

/**
 * Returns the club’s own questions, if the signed-in person may edit them. A club that has no questions yet gets copies
 * of all suggestions.
 */
function editableQuestions(session: Session): RegistrationOption[] {
  const { clubAdmin, noTeamAdmin } = session.rights;
  const canEditForm = clubAdmin && !noTeamAdmin;
  refuseUnless(canEditForm, 'Only administrators can do this');

  const { questionsByClub } = questionsAndAnswersOf(session.world);
  const clubQuestions = questionsByClub.get(session.club) ?? copySuggestedQuestions(session);
  questionsByClub.set(session.club, clubQuestions);
  return clubQuestions;
}

/** Copies the suggested questions for a club. The copies are switched off until an administrator chooses them. */
function copySuggestedQuestions(session: Session): RegistrationOption[] {
  const suggestedQuestions = suggestedQuestionsFor(session).filter(
    ({ isLive, deleted = -1 }) => isLive && deleted < 0,
  );
  return suggestedQuestions.map((suggestedQuestion, orderIndex) => {
    const copy = createClubQuestion(session, { ...suggestedQuestion, clubOption: null }, orderIndex);
    suggestionIds.set(copy, suggestedQuestion.registrationOptionId);
    return copy;
  });
}

/** Creates a question of the club from what an administrator has entered. It keeps the ids of the previous version. */
function createClubQuestion(
  { world, clubRecord: { dravoVoucherId } }: Session,
  question: RegistrationOption,
  orderIndex: number,
  previousQuestion?: RegistrationOption,
): RegistrationOption {
  const registrationOptionId = previousQuestion?.registrationOptionId ?? world.nextId('registrationOption');
  const previousOption = previousQuestion?.clubOption;
  const isYesOrNoQuestion = question.type === 'BOOLEAN';
  const clubOption = createClubOption(dravoVoucherId, registrationOptionId, {
    isLive: false,
    // A yes-or-no question, such as whether the club may use photos, always needs an answer.
    required: isYesOrNoQuestion,
    ...question.clubOption,
    clubRegistrationOptionId: previousOption?.clubRegistrationOptionId ?? registrationOptionId,
    dravoVoucherId,
    deleted: -1,
    edited: Date.now(),
    orderIndex: previousOption?.orderIndex ?? orderIndex,
  });
  return { ...question, registrationOptionId, dravoVoucherId, value: null, clubOption };
}

/** Changes the club’s settings for one of its questions. */
function updateClubOption(
  session: Session,
  clubRegistrationOptionId: UntrustedId,
  changes: Partial<ClubRegistrationOption>,
): ClubRegistrationOption {
  const question = editableQuestions(session).find(({ clubOption }) =>
    matchesId(clubRegistrationOptionId, clubOption?.clubRegistrationOptionId ?? 0),
  );
  refuseUnless(question?.clubOption, 'We can’t find this question');
  question.clubOption = { ...question.clubOption, ...changes, edited: Date.now() };
  markFormAsEdited(session);
  return question.clubOption;
}

/**
 * Returns the questions that are suggested to all clubs. Only administrators of the template club, which belongs to
 * Brivel’s own team, may edit them.
 */
function editableSuggestedQuestions(session: Session): RegistrationOption[] {
  const canEdit = session.isAdministrator && isTemplateClub(session.clubRecord);
  refuseUnless(canEdit, 'Only those who make the product may change its questions');
  return questionsAndAnswersOf(session.world).suggestedQuestions;
}

function updateSuggestedQuestion(
  session: Session,
  requestedId: UntrustedId,
  changes: Partial<RegistrationOption>,
): RegistrationOption {
  const question = editableSuggestedQuestions(session).find(({ registrationOptionId }) =>
    matchesId(requestedId, registrationOptionId),
  );
  refuseUnless(question, 'We can’t find this question');
  return Object.assign(question, changes);
}

/**
 * Stores that the club’s questions have changed, so that apps load them again. Only the administrator’s own apps hear of
 * it at once. Otherwise, other members would be asked to fill in a form that is still being written.
 */
function markFormAsEdited({ world, club, clubRecord, userId }: Session): void {
  const now = Date.now();
  world.clubs.set(club, { ...clubRecord, editedRegistrationOptions: now, lastEditedTimestamp: now });
  world.push('clubChanged', club, {}, [userId]);
}
