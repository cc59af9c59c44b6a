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
  saveRegistrationOption: ({ registrationOption: asked }, session) => {
    // The ids in the question are only compared with those of this club’s questions, so they can’t refer to another
    // club’s question.
    const registrationOption = asked as unknown as RegistrationOption;
    const { registrationOptionId, dravoVoucherId, title, description } = registrationOption;
    refuseUnless(title.trim() || description?.trim(), 'A question needs a text');
    if (dravoVoucherId < 1) {
      const list = editableSuggestions(session);
      const known = list.find((other) => other.registrationOptionId === registrationOptionId);
      const id = known?.registrationOptionId ?? session.world.nextId('registrationOption');
      const kept = {
        registrationOptionId: id,
        dravoVoucherId: 0,
        deleted: -1,
        clubOption: null,
        value: null,
      };
      const saved = { isLive: true, ...registrationOption, ...kept };
      if (known) {
        list[list.indexOf(known)] = saved;
      } else {
        list.push(saved);
      }
      return { registrationOption: saved };
    }

    const own = editableQuestions(session);
    const known = own.find(
      (other) =>
        other.registrationOptionId === registrationOptionId ||
        suggestionIds.get(other) === registrationOptionId,
    );
    // Another administrator may have just deleted this question. Saving it would bring it back.
    refuseUnless((known?.clubOption?.deleted ?? -1) < 0, 'This question has been deleted');
    const saved = createClubQuestion(session, registrationOption, known, own.length);
    if (known) {
      own[own.indexOf(known)] = saved;
    } else {
      own.push(saved);
    }
    markFormAsEdited(session);
    return { registrationOption: saved };
  },

  linkRegistrationOption: ({ registrationOptionId, required, ageGroup }, session) => {
    const own = editableQuestions(session);
    const taken = own.find((other) => matchesId(registrationOptionId, suggestionIds.get(other) ?? 0));
    refuseUnless(taken?.clubOption, 'We can’t find this question');
    Object.assign(taken.clubOption, { required, ageGroup, isLive: true, edited: Date.now() });
    markFormAsEdited(session);
    return { registrationOption: taken };
  },

  reorderClubRegistrationOption: ({ clubOption: { clubRegistrationOptionId, orderIndex } }, session) => {
    const own = editableQuestions(session);
    const from = own.findIndex((row) =>
      matchesId(clubRegistrationOptionId, row.clubOption?.clubRegistrationOptionId ?? 0),
    );
    const to = own.findIndex((row) => row.clubOption?.orderIndex === orderIndex);
    if (from >= 0 && to >= 0) {
      own.splice(to, 0, ...own.splice(from, 1));
    }
    own.forEach(({ clubOption }, index) => clubOption && Object.assign(clubOption, { orderIndex: index }));
    markFormAsEdited(session);
    return { registrationOptions: own };
  },

  clubRegistrationOptionLive: ({ clubRegistrationOptionId, isLive }, session) => ({
    clubRegistrationOption: updateClubOption(session, clubRegistrationOptionId, { isLive }),
  }),
  deleteClubRegistrationOption: ({ clubRegistrationOptionId }, session) => ({
    clubRegistrationOption: updateClubOption(session, clubRegistrationOptionId, { deleted: Date.now() }),
  }),

  registrationOptionLive: ({ registrationOptionId, isLive }, session) => {
    changeProduct(session, registrationOptionId, { isLive });
    return {};
  },
  deleteRegistrationOption: ({ clubRegistrationOptionId }, session) => ({
    registrationOption: changeProduct(session, clubRegistrationOptionId, { deleted: Date.now() }),
  }),
};

/** For each question that a club copied from the suggestions, the id of the suggestion. */
const suggestionIds = new WeakMap<RegistrationOption, number>();

/**
 * The club’s own questions. When a club first edits them, it gets copies of all suggestions, which are switched off.
 */
function editableQuestions(session: Session): RegistrationOption[] {
  const { clubAdmin, noTeamAdmin } = session.rights;
  refuseUnless(clubAdmin && !noTeamAdmin, 'Only administrators can do this');
  const { questionsByClub } = questionsAndAnswersOf(session.world);
  const known = questionsByClub.get(session.club);
  if (known) return known;

  const own: RegistrationOption[] = [];
  for (const suggestion of suggestedQuestionsFor(session).filter(
    ({ isLive, deleted = -1 }) => isLive && deleted < 0,
  )) {
    const taken = createClubQuestion(session, { ...suggestion, clubOption: null }, undefined, own.length);
    suggestionIds.set(taken, suggestion.registrationOptionId);
    own.push(taken);
  }
  questionsByClub.set(session.club, own);
  return own;
}

function createClubQuestion(
  { world, clubRecord: { dravoVoucherId } }: Session,
  sent: RegistrationOption,
  known: RegistrationOption | undefined,
  orderIndex: number,
): RegistrationOption {
  const id = known?.registrationOptionId ?? world.nextId('registrationOption');
  const fixed = { deleted: -1, edited: Date.now(), orderIndex: known?.clubOption?.orderIndex ?? orderIndex };
  // A yes-or-no question, such as whether the club may use photos, always needs an answer.
  const required = sent.type === 'BOOLEAN';
  const settings = { isLive: false, required, ...sent.clubOption, ...fixed };
  return {
    ...sent,
    registrationOptionId: id,
    dravoVoucherId,
    value: null,
    clubOption: {
      ...createClubOption(dravoVoucherId, id, settings),
      clubRegistrationOptionId: known?.clubOption?.clubRegistrationOptionId ?? id,
      dravoVoucherId,
    },
  };
}

function updateClubOption(session: Session, id: UntrustedId, change: Partial<ClubRegistrationOption>) {
  const found = editableQuestions(session).find(({ clubOption }) =>
    matchesId(id, clubOption?.clubRegistrationOptionId ?? 0),
  );
  refuseUnless(found?.clubOption, 'We can’t find this question');
  found.clubOption = { ...found.clubOption, ...change, edited: Date.now() };
  markFormAsEdited(session);
  return found.clubOption;
}

/** The suggestions for all clubs. Only administrators of the template club can edit them. */
function editableSuggestions(session: Session): RegistrationOption[] {
  const mayChange = session.isAdministrator && isTemplateClub(session.clubRecord);
  refuseUnless(mayChange, 'Only those who make the product may change its questions');
  return questionsAndAnswersOf(session.world).suggestedQuestions;
}

function changeProduct(session: Session, id: UntrustedId, change: Partial<RegistrationOption>) {
  const found = editableSuggestions(session).find(({ registrationOptionId }) =>
    matchesId(id, registrationOptionId),
  );
  refuseUnless(found, 'We can’t find this question');
  return Object.assign(found, change);
}

function markFormAsEdited({ world, club, clubRecord }: Session): void {
  const now = Date.now();
  world.clubs.set(club, { ...clubRecord, editedRegistrationOptions: now, lastEditedTimestamp: now });
}
