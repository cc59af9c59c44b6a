/*
 * Checks that what the club writes about somebody, or is told in private, reaches only those who
 * may know it. The tests write something as one person, such as a mail, a note, a comment, a poll
 * answer or a reason for a lower fee, and then read it as several others. They use the ordinary
 * requests of the app, so a leak through a list counts as much as one through a single item. Most
 * rules have an exception for when nobody else could read or decide, and this is tested too.
 */
import { POLL_TIME_MESSAGE, type PollNews, type PollQuestion } from '@common/wire/chats';
import type { SentMail } from '@common/wire/manage-club';
import type { Method, Request } from '@common/wire/wire';
import { expect, it } from 'vitest';
import { chatsOf } from '../chats/state';
import { requestSender } from '../testing/asking';
import { completeRequest } from '../testing/whole';
import { World } from '../world';

// What is written about somebody isn’t shown to them, and a private answer is only for the person who asked.

const club = 'saltmarsh';
const administrator = 'Gwenllian Prys-Abercrombie';
const coach = 'Oluwaseun Adébáyò-Fairweather';
const [mother, child] = ['Grace Park', 'Imogen Park'];

function setUp() {
  const world = new World();
  const id = (name: string) => world.personNamed(name).userAccountId;
  const send = requestSender(world);
  const ask = <M extends Method>(name: string, method: M, fields: object = {}) =>
    send(name, method, completeRequest(method, fields) as Request<M>);
  return { world, id, ask };
}

// The last column lists the readers among the four people in `everybody`, in the same order, as
// `toEqual` compares the order too. Wren Ito isn't one of these four, so he is missing there
// although he gets the mail.
it.each<[string, string[], string[]]>([
  ['a mother', [mother], [administrator, mother]],
  ['her daughter', [child], [administrator, mother, child]],
  ['several people', [mother, 'Wren Ito'], [administrator, mother]],
  // Otherwise, perhaps no other adult could read what was written to this boy.
  ['a boy without a guardian in the club', ['Íñigo Etxeberria'], [administrator, coach]],
])('doesn’t show a coach what the club has written to %s about him', async (_, recipients, readers) => {
  const { world, id, ask } = setUp();
  // Makes the boy an accepted member. While he is waiting, the coach might be kept out for that
  // reason.
  delete world.membership(club, id('Íñigo Etxeberria'))!.waiting;
  const emailSubject = 'Thank you for telling us';
  const targetUserAccountIds = recipients.map(id);
  await ask(administrator, 'sendEmailTemplate', {
    userAccountIds: targetUserAccountIds,
    emailSubject,
    emailText: 'Please don’t let him know yet.',
  });

  const findEmail = async (reader: string) => {
    const { brivelEmailEvents } = await ask(reader, 'getBrivelEmailEvents', { targetUserAccountIds });
    return brivelEmailEvents.find((item) => 'subject' in item && item.subject === emailSubject);
  };
  // The id comes from the administrator's list, because the coach may not find the mail in his
  // own. This way, the test also covers somebody who knows the id and asks for the mail directly.
  const { forwardedEmailId } = (await findEmail(administrator)) as SentMail;
  const canOpen = (reader: string) => succeeds(ask(reader, 'getMailContent', { forwardedEmailId }));
  const everybody = [administrator, coach, mother, child];
  const opened = await Promise.all(everybody.map(canOpen));
  expect(everybody.filter((__, index) => opened[index])).toEqual(readers);
  // The list has to agree with the mail itself. A refused request and a list without this mail
  // both count as not showing it.
  expect(!!(await findEmail(coach).catch(() => undefined))).toBe(readers.includes(coach));
});

it('lets somebody else decide about a comment if it is by an administrator or their family', async () => {
  const { world, id, ask } = setUp();
  // There are now two administrators to compare: one with no part in the matter, and the mother,
  // who is the author or a relative in each round below.
  world.membership(club, id(mother))!.isAdministrator = true;
  const { newsfeedPosts = [] } = await ask(child, 'syncNewsfeed', { syncTimestamp: -1 });
  const { newsfeedPostId } = newsfeedPosts[0]!;
  const insult = 'You run like a cow';
  // Searches the whole feed as text, so the insult is found in whichever field it might appear.
  const readers = async () => {
    const names = [administrator, mother];
    const feeds = await Promise.all(names.map((name) => ask(name, 'syncNewsfeed', { syncTimestamp: -1 })));
    return names.filter((_, index) => JSON.stringify(feeds[index]).includes(insult));
  };
  // The quotation marks belong to the search text, so only the complete JSON string "reported"
  // matches, and not a longer text with this word in it.
  const toldAdministrators = async () => {
    const names = [administrator, mother];
    const lists = await Promise.all(names.map((name) => ask(name, 'unviewedNotifications')));
    return names.filter((_, index) => JSON.stringify(lists[index]).includes('"reported"'));
  };
  const father = 'Wren Ito';
  world.membership(club, id(child))!.namedGuardianIds.push(id(father));
  // The authors are the mother's child, the mother herself and the child's other guardian. The
  // result must be the same for all three, so she doesn't even see her own reported comment.
  for (const author of [child, mother, father]) {
    const { comment } = await ask(author, 'postComment', { newsfeedPostId, comment: insult });
    const complaint = { newsfeedPostId, commentId: comment.commentId };
    await ask('Noor Haddad', 'flagCommentInappropriate', complaint);
    expect([await readers(), await toldAdministrators()]).toEqual([[administrator], [administrator]]);
    // Hiding the comment isn't enough: she knows its id, so both ways of deciding have to be
    // refused as well.
    for (const decide of ['unFlagCommentInappropriate', 'deleteComment'] as const) {
      await expect(ask(mother, decide, complaint)).rejects.toThrow('Only another administrator');
    }
    await ask(administrator, 'deleteComment', complaint);
  }

  // Nobody else could decide if the other administrators have only been invited.
  const others = world.members(club).filter((member) => member.userAccountId !== id(mother));
  // They keep `isAdministrator` and are only marked as people whose details the club has typed. So
  // this flag alone must not make somebody count as another administrator who could decide.
  for (const member of others.filter(({ isAdministrator }) => isAdministrator)) {
    member.detailsTypedByClub = world.accounts.get(member.userAccountId)!;
  }
  const { comment } = await ask(child, 'postComment', { newsfeedPostId, comment: 'Well played' });
  const complaint = { newsfeedPostId, commentId: comment.commentId };
  await ask('Noor Haddad', 'flagCommentInappropriate', complaint);
  // There is no `expect` here, because a refusal would reject the promise and fail the test.
  await ask(mother, 'unFlagCommentInappropriate', complaint);
});

it.each([
  ['coaches', false],
  ['administrators', true],
])(
  'doesn’t show %s the notes about their own family, and doesn’t let them replace these',
  async (_, isAdministrator) => {
    const { world, id, ask } = setUp();
    const notes = 'Has frightened a girl';
    // Ignores a refusal on purpose. Whether the request fails or the notes are just left alone
    // doesn't matter, as the test reads them again as the administrator.
    const writeNotes = (writer: string, name: string, text: string) =>
      ask(writer, 'updateProfile', {
        targetUserAccountId: id(name),
        updateFields: { address: { notes: text } },
      }).catch(() => undefined);
    const readNotes = async (reader: string, name: string) => {
      const { contacts } = await ask(reader, 'getContacts', { userAccountIds: [id(name)] });
      return contacts[0]?.address.notes;
    };
    world.membership(club, id(coach))!.isAdministrator = isAdministrator;
    // This links the coach only to Sami, yet Noor Haddad is expected to count as his family too.
    world.membership(club, id('Sami Haddad'))!.namedGuardianIds.push(id(coach));
    const [ownFamily, others] = [[coach, 'Sami Haddad', 'Noor Haddad'], [child]];
    for (const name of [...ownFamily, ...others]) {
      await writeNotes(administrator, name, notes);
    }
    for (const name of ownFamily) {
      // The coach may get empty notes or none at all. Both are fine, as long as he can't tell that
      // something was written.
      expect(await readNotes(coach, name)).toBeFalsy();
      await writeNotes(coach, name, 'Is great');
      expect(await readNotes(administrator, name)).toBe(notes);
    }
    for (const name of others) {
      // Shows that the notes are hidden because of the family, and not from coaches in general.
      expect(await readNotes(coach, name)).toBe(notes);
    }

    // If there is no other administrator, nobody else could read what is written about this one.
    world.membership(club, id(administrator))!.isAdministrator = false;
    // As the last administrator, the coach can read the notes about himself. As a mere coach he
    // still can't, even though no administrator is left.
    expect(await readNotes(coach, coach)).toBe(isAdministrator ? notes : '');
  },
);

it.each([
  ['in the club’s news', true],
  ['in a message to many people', true],
  ['in a chat', false],
])('shows who has answered a poll only to the person who asked: %s', async (place, isPrivate) => {
  const { world, id, ask } = setUp();
  const [voter, other] = ['Wren Ito', 'Bo Li'];
  const userAccountIds = [child, voter, other].map(id);
  // A message to many people needs no chat beforehand. The -1 only selects the other way of
  // sending below.
  const { conversationId } =
    place === 'in a message to many people'
      ? { conversationId: -1 }
      : await ask(administrator, 'createConversation', {
          localId: 1,
          title: 'Club',
          conversationType: 'Group',
          userAccountIds,
        });
  if (place === 'in the club’s news') {
    // Turns the ordinary group chat into the club's news, before the poll is sent to it.
    chatsOf(world).all.get(conversationId)!.record.broadcast = true;
  }
  const message = { message: POLL_TIME_MESSAGE, sentLocal: 5, attachments: [], quotedMessageId: -1 };
  const { conversationMessageId: attachToId } =
    conversationId > 0
      ? await ask(administrator, 'sendMessage', { ...message, conversationId })
      : await ask(administrator, 'sendMessageMkII', {
          ...message,
          conversationHash: 'broadcast',
          broadcast: true,
          userAccountIds,
        });
  const { pollQuestion } = await ask(administrator, 'savePoll', {
    attachToId,
    pollQuestion: {
      questionText: 'Have the coaches ever made you feel unsafe?',
      type: 'BASIC',
      pollAnswerOptions: ['Yes', 'No'].map((answerText) => ({ answerText })),
    },
  });

  const { pollQuestionId, pollAnswerOptions } = pollQuestion;
  const { pollAnswerOptionId } = pollAnswerOptions[0]!;
  // Keeps the last push for each person. After both answers, this is the one that would reveal the
  // most.
  const pushedTo = new Map<number, number[]>();
  world.sendPush = ({ method, data, userIds = [] }) => {
    if (method !== 'answerPoll') return;
    for (const userId of userIds) {
      pushedTo.set(userId, voterIdsOf((data as PollNews).pollQuestion));
    }
  };
  // The mother answers for her child, so the answer is stored under the child's id and not under
  // hers. Wren Ito answers for himself.
  for (const [answerer, name] of [
    [mother, child],
    [voter, voter],
  ] as const) {
    const pollAnswer = { pollQuestionId, pollAnswerOptionId, userAccountId: id(name), checked: true };
    await ask(answerer, 'answerPoll', { pollAnswer });
  }

  const everybody = [id(child), id(voter)];
  const seenBy = async (name: string) =>
    voterIdsOf((await ask(name, 'pollById', { pollQuestionId })).pollQuestion);
  expect(await seenBy(administrator)).toEqual(everybody);
  // Hidden voters become -1 and aren't left out, so everybody can still count the answers. People
  // keep seeing their own answer, and the mother sees the one of her child.
  expect(await seenBy(other)).toEqual(isPrivate ? [-1, -1] : everybody);
  expect(await seenBy(voter)).toEqual(isPrivate ? [-1, id(voter)] : everybody);
  expect(await seenBy(mother)).toEqual(isPrivate ? [id(child), -1] : everybody);
  expect(pushedTo.get(id(administrator))).toEqual(everybody);
  // This member may get no push at all. If there is one, it must hide the voters just as
  // `pollById` does, or the app would learn the names that way.
  expect([undefined, ...(isPrivate ? [[-1, -1]] : [everybody])]).toContainEqual(pushedTo.get(id(other)));
});

const voterIdsOf = ({ pollAnswers }: PollQuestion) => pollAnswers.map(({ userAccountId }) => userAccountId);

/**
 * This and `voterIdsOf` can stand below the tests that use them, because the tests only run once
 * the whole module has been loaded.
 */
const succeeds = (request: Promise<unknown>) =>
  request.then(
    () => true,
    () => false,
  );

// Both requests leave 90 to pay, so the same checks fit the two ways of lowering the fee.
it.each<[string, Method, object]>([
  ['reduces it', 'editInvoice', { amount: 90, amountCash: 90 }],
  ['waives a part', 'recordPartPayment', { existingStripeInvoiceId: -1, amount: 90, clubIncome: -1 }],
])(
  'doesn’t tell a coach why a player pays less for the membership, if a treasurer %s',
  async (_, method, fields) => {
    const { world, ask } = setUp();
    const [treasurer, manager, player] = ['Bo Li', 'Maëlle Kowalczyk', 'Urszula Castellanos'];
    const { userAccountId } = world.personNamed(player);
    // Looks for the product by its title, as the player may have other payments due.
    const findMembership = async (reader: string) => {
      const { paymentsDue } = await ask(reader, 'getPaymentsDue', { userAccountIds: [userAccountId] });
      return paymentsDue.find(({ invoiceProducts: [product] }) => product?.title === 'Adult membership')!;
    };
    const { stripeInvoiceId } = await findMembership(treasurer);
    await ask(treasurer, method, { stripeInvoiceId, notes: 'Has lost her job', ...fields });
    for (const reader of [treasurer, player]) {
      expect(await findMembership(reader)).toMatchObject({
        amount: 90,
        notes: expect.stringContaining('lost her job'),
      });
    }
    // The coach still sees the right amount. Only the reason is missing, while the treasurer and
    // the player can read it.
    expect(await findMembership(manager)).toMatchObject({ amount: 90, notes: '' });
  },
);

it('doesn’t tell a coach what a treasurer writes when she asks for a membership', async () => {
  const { world, ask } = setUp();
  const [treasurer, manager] = ['Bo Li', 'Maëlle Kowalczyk'];
  const { userAccountId } = world.personNamed('Urszula Castellanos');
  const findDues = async (reader: string) =>
    (await ask(reader, 'getPaymentsDue', { userAccountIds: [userAccountId] })).paymentsDue;
  const membership = (await findDues(treasurer)).find(
    ({ invoiceProducts: [product] }) => product?.title === 'Adult membership',
  )!;
  const [{ stripeInvoiceProductId = 0 } = {}] = membership.invoiceProducts;
  await ask(treasurer, 'createInvoices', {
    targetUserAccountId: userAccountId,
    invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: 'Has lost her job' }],
  });
  // Makes sure that the text was stored. Without this, the next check would also pass if the notes
  // had been lost.
  expect(JSON.stringify(await findDues(treasurer))).toContain('lost her job');
  expect(JSON.stringify(await findDues(manager))).not.toContain('lost her job');

  // The coach’s app looks for these notes if the answer to this request gets lost. Otherwise, it would ask twice.
  await ask(manager, 'createInvoices', {
    targetUserAccountId: userAccountId,
    invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: 'Sold by Maëlle' }],
  });
  // Simply emptying all notes for coaches would pass the check above, but it would fail here. What
  // the coach wrote herself has to stay visible to her.
  expect(JSON.stringify(await findDues(manager))).toContain('Sold by Maëlle');
});
