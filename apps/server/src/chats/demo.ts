import { ageOf, isAdult } from '@common/members';
import { DAY_MS, MINUTE_MS } from '@common/time';
import { type Attachment, POLL_TIME_MESSAGE } from '@common/wire/chats';
import { AUTO_PAY_DISPUTE } from '@common/wire/payments/accounts';
import { randomUUID } from 'node:crypto';
import { createPdf } from '../demo/pdf';
import { daysFromToday, Dice } from '../demo/tools';
import { eventsOf, linkChatToEvent, selectedUserIdsOf, type StoredEvent } from '../events/state';
import { FileResponse } from '../handlers';
import { statementsOf } from '../payments/accounts/statements';
import { storageOf } from '../shared/storage';
import type { World } from '../world';
import { type Chat, type Chats, type StoredMessage, support } from './chats';
import { brannocsChats, saltmarshChats, type Script, ternChats } from './scripts';

/** Adds about a dozen conversations to each large demo club. */
export function seedChats(world: World, chats: Chats): void {
  const scripts = { saltmarsh: saltmarshChats, tern: ternChats, brannocs: brannocsChats };
  for (const [club, of] of Object.entries(scripts)) {
    for (const script of of) {
      new Telling(world, chats, club, script).tell();
    }
  }
  if (world.size === 'big') {
    manyMessages(world, chats);
  }
}

/** Turns the lines of a script into messages, and marks who has read them. */
class Telling {
  private readonly dice: Dice;
  private readonly team;
  private time = daysFromToday(-9, 12);

  constructor(
    private readonly world: World,
    private readonly chats: Chats,
    private readonly club: string,
    private readonly script: Script,
  ) {
    this.dice = new Dice(script.lines.length);
    this.team = world.teamsOf(club).find(({ name }) => name === script.team);
  }

  tell(): void {
    const { script, world, club } = this;
    // A person in the script may have left the club before the chats are created.
    const named = (script.people ?? []).flatMap((name) => this.person(name) ?? []);
    if (named.length < (script.people?.length ?? 0)) return;

    const match = this.nextMatch();
    const picked = match ? selectedUserIdsOf({ world, club }, match.eventFixtureId) : [];
    const people = [...new Set([...named, ...picked, ...this.teamMembers()])];
    const isSupport = script.people?.includes('Support');
    const usualType = script.title ? 'Group' : 'Standard';
    const chat = this.chats.startChat(
      isSupport ? support.club : this.club,
      people,
      {
        title: match ? `${script.title}: ${match.opponent}` : (script.title ?? ''),
        creatorId: people[0],
        conversationType: match ? 'SelectedTeam' : usualType,
        broadcast: !!script.broadcast,
        labels: this.team ? [{ contactLabelId: this.team.teamId }] : null,
        ...(match && { eventFixtureId: match.eventFixtureId }),
        ...(!script.title && { description: 'individual chat', image: '' }),
      },
      daysFromToday(-400, 9),
    );
    if (match) {
      linkChatToEvent({ world, club }, match.eventFixtureId, chat.record.conversationId);
    }
    for (const line of script.lines.trim().split('\n')) {
      this.say(chat, line.trim());
    }
    this.look(chat);
    for (const name of script.mutedBy ?? []) {
      Object.assign(this.member(chat, name), { silent: true });
    }
    for (const name of script.archivedBy ?? []) {
      Object.assign(this.member(chat, name), { archivedTimestamp: this.time });
    }
  }

  /**
   * Adds one line of a script. It begins with its time, as in `-2d 18:02 Wren: …` or `-40m Wren: …`. Without a time,
   * the message follows soon after the previous one.
   */
  private say(chat: Chat, line: string): void {
    const [, days, clock, ago, name = '', quoted, said = ''] =
      /^(?:-(\d+)d (\d+:\d+) |-(\d+)m )?([^:(]+?)(?: \(to "(.+?)"\))?: (.*)$/.exec(line) ?? [];
    const [hours, minutes] = clock?.split(':').map(Number) ?? [];
    if (days) {
      this.time = daysFromToday(-Number(days), hours, minutes);
    } else if (ago) {
      this.time = Math.max(this.time + MINUTE_MS, Date.now() - Number(ago) * MINUTE_MS);
    } else {
      this.time += this.dice.between(20, 170) * 1000;
    }

    const userAccountId = this.person(name);
    if (!userAccountId) return;

    const quotedMessageId = quoted
      ? [...chat.messages].reverse().find(({ message }) => message.includes(quoted))?.conversationMessageId
      : -1;
    const poll = /^\[poll (.+)\]$/.exec(said)?.[1];
    if (poll) return this.ask(chat, userAccountId, poll);
    if (said === '[dispute]') return this.object(chat, userAccountId);

    const attachments = [...said.matchAll(/\[(photo|document) (.+?)\]/g)].map(([, kind, what]) =>
      kind === 'photo' ? this.photo(what as string) : this.document(what as string),
    );
    const message = said.replace(/\[(photo|document) .+?\]\s*/g, '');
    this.chats.addMessage(chat, { userAccountId, message, quotedMessageId, attachments }, this.time);
  }

  /** Adds an objection to a line of the person’s monthly statement. */
  private object(chat: Chat, userAccountId: number): void {
    const disputed = [...statementsOf(this.world).values()].find(
      (statement) => statement.userAccountId === userAccountId,
    );
    if (!disputed) return;
    const resourceTags = [{ targetType: AUTO_PAY_DISPUTE, targetId: disputed.autoPayStatementId }];
    const message = disputed.disputeData?.message;
    this.chats.addMessage(chat, { userAccountId, message, resourceTags }, this.time);
  }

  /** Adds a poll such as `Question? | first answer=11 | second answer=3`, with the number of votes. */
  private ask(chat: Chat, userAccountId: number, poll: string): void {
    const { world, chats, time } = this;
    const [questionText = '', ...options] = poll.split(' | ');
    const pollQuestionId = world.nextId('poll');
    const voters = chat.members.map((member) => member.userAccountId);
    const pollAnswerOptions = options.map((option, orderIndex) => {
      const [answerText = '', votes = '0'] = option.split('=');
      const pollAnswerOptionId = world.nextId('pollAnswerOption');
      const answers = voters.splice(0, Number(votes)).map((id) => ({
        pollAnswerId: world.nextId('pollAnswer'),
        pollQuestionId,
        pollAnswerOptionId,
        answeredById: id,
        userAccountId: id,
        edited: time,
      }));
      return { option: { pollAnswerOptionId, pollQuestionId, orderIndex, answerText }, answers };
    });
    chats.polls.set(pollQuestionId, {
      pollQuestionId,
      questionText,
      allowMultipleAnswers: false,
      type: 'BASIC',
      dravoVoucherId: world.clubs.get(this.club)?.dravoVoucherId ?? 0,
      created: time,
      edited: time,
      createdById: userAccountId,
      editedById: userAccountId,
      pollAnswerOptions: pollAnswerOptions.map(({ option }) => option),
      pollAnswers: pollAnswerOptions.flatMap(({ answers }) => answers),
    });
    const resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
    chats.addMessage(chat, { userAccountId, message: POLL_TIME_MESSAGE, resourceTags }, time);
  }

  /** Marks who has received and read the messages. Most people have read all of them. */
  private look(chat: Chat): void {
    const { messages } = chat;
    const last = messages.at(-1);
    if (!last) return;
    const id = (message?: StoredMessage) => message?.conversationMessageId ?? 0;
    for (const member of chat.members) {
      const name = this.world.accounts.get(member.userAccountId)?.firstName ?? '';
      const isNamed = this.script.people?.includes(name) || name === 'Noor';
      const fresh = this.script.unread?.[name] ?? (!isNamed && this.dice.chance(0.15) ? 1 : 0);
      this.chats.markAsDelivered(chat, member, id(last), last.sentTimestamp + MINUTE_MS);
      this.chats.markAsViewed(
        chat,
        member,
        id(messages[messages.length - 1 - fresh]),
        last.sentTimestamp + MINUTE_MS,
      );
    }
  }

  private photo(name: string): Attachment {
    const customPracticeId = this.world.nextId('customPractice');
    const path = `/media/chats/${name}.svg`;
    const sketchData = {
      customPracticeId,
      mimeType: 'image/svg+xml',
      externalFilePath: path,
      title: name,
      imageSource: path,
    };
    return { contentType: 'CustomPractice', contentId: customPracticeId, sketchData };
  }

  private document(title: string): Attachment {
    const sessionEntityId = this.world.nextId('sessionEntity');
    const path = `chats/${randomUUID()}/document.pdf`;
    const heading = title.replace(/\.pdf$/, '');
    const words = ['Please read it before the weekend, and ask in the chat if anything is unclear.'];
    storageOf(this.world).saveWhenNeeded(
      path,
      () => new FileResponse('application/pdf', createPdf(heading, words)),
    );
    const sessionData = {
      sessionEntityId,
      title,
      resourceLocation: '/media/chats/document.svg',
      pdfUrl: path,
    };
    return { contentType: 'SessionEntity', contentId: sessionEntityId, sessionData };
  }

  /**
   * Finds a person by first name, or by a number such as "#2" for a member of the team. “Support” is Brivel’s support.
   */
  private person(name: string): number | undefined {
    if (name === 'Support') return support.userAccountId;

    const members = this.world.members(this.club).filter(({ waiting }) => !waiting);
    const adults = members.filter(({ userAccountId }) => this.world.accounts.get(userAccountId)?.email);
    if (name.startsWith('#')) {
      const others = this.team ? this.teamMembers() : adults.map(({ userAccountId }) => userAccountId);
      const found = others.at(Number(name.slice(1)) % others.length);
      if (found) return found;
    }
    const found = members.find(
      ({ userAccountId }) => this.world.accounts.get(userAccountId)?.firstName === name,
    );
    return found?.userAccountId;
  }

  private member(chat: Chat, name: string) {
    const id = this.person(name);
    return chat.members.find(({ userAccountId }) => userAccountId === id) ?? {};
  }

  /**
   * The adults on the team. Having an email address doesn’t make somebody an adult, because some children have one,
   * too.
   */
  private teamMembers(): number[] {
    const { team, world, club } = this;
    if (!team) return [];
    return world
      .members(club)
      .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => teamId === team.teamId))
      .map(({ userAccountId }) => userAccountId)
      .filter((id) => {
        const { email, dob } = world.accounts.get(id) ?? {};
        return email && isAdult(ageOf(dob));
      });
  }

  private nextMatch(): StoredEvent | undefined {
    const team = this.world.teamsOf(this.club).find(({ name }) => name === this.script.match);
    if (!team) return undefined;
    return [...eventsOf(this.world)(this.club).values()]
      .filter(({ eventType, startDate }) => eventType === 'Fixture' && startDate > Date.now())
      .filter(({ contactLabelIds }) => contactLabelIds.includes(team.teamId))
      .sort((one, other) => one.startDate - other.startDate)[0];
  }
}

const chatter =
  `Good luck everybody!|Who has the spare bibs?|I’m running ten minutes late|Great game today 👏|Same time next week?
Pitch 2 is waterlogged again|Can somebody bring the corner flags?|Happy birthday!! 🎂|I’ll be there|Not me this week, sorry
We need one more driver|Thanks for the oranges|Did anybody find a grey hoodie?|The gate code has changed, ask Gwen|What a save`.split(
    /[|\n]/,
  );

/** Adds a conversation with 10,000 messages, such as a very large club may have after some years. */
function manyMessages(world: World, chats: Chats): void {
  const dice = new Dice(10_000);
  const members = world.members('saltmarsh').filter(({ waiting }) => !waiting);
  const people = members.map(({ userAccountId }) => userAccountId).slice(0, 40);
  const chat = chats.startChat('saltmarsh', people, { title: 'Everybody’s touchline' }, daysFromToday(-1000));
  const step = (999 * DAY_MS) / 10_000;
  for (let count = 0; count < 10_000; count++) {
    const message = Array.from({ length: dice.between(1, 3) }, () => dice.pick(chatter)).join('. ');
    const quotedMessageId = dice.chance(0.05) ? chat.messages.at(-2)?.conversationMessageId : -1;
    chats.addMessage(
      chat,
      { userAccountId: dice.pick(people), message, quotedMessageId },
      daysFromToday(-1000) + count * step,
    );
  }
  const last = chat.messages.at(-1)?.conversationMessageId ?? 0;
  for (const member of chat.members) {
    chats.markAsViewed(chat, member, last - 3);
  }
}
