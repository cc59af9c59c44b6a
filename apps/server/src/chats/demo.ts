/*
 * Fills the demo world with chats by turning short text scripts into real chat records, so that
 * the same `Chats` methods build them as would any other caller here. Each script gets its own
 * `ScriptedChat`, which finds the people, starts the chat, adds the lines in order and finally
 * sets who has read, muted or archived it. The steps share a running clock, which each line moves,
 * so lines must be handled from first to last. A separate path generates one very long chat from
 * random sentences, without a script, when the world is big.
 */
import { ageOf, isAdult } from '@common/members';
import { DAY_MS, MINUTE_MS } from '@common/time';
import { type Attachment, POLL_TIME_MESSAGE } from '@common/wire/chats';
import { AUTO_PAY_DISPUTE } from '@common/wire/payments/accounts';
import { randomUUID } from 'node:crypto';
import { support } from '../demo/clubs';
import { createPdf } from '../demo/pdf';
import { daysFromToday, Dice } from '../demo/tools';
import { eventsOf, linkChatToEvent, selectedUserIdsOf, type StoredEvent } from '../events/state';
import { FileResponse } from '../handlers';
import { DISPUTE_MESSAGE, disputedStatementIdOf } from '../payments/accounts/demo-dispute';
import { storageOf } from '../shared/storage';
import type { World } from '../world';
import type { Chat, ChatMember } from './chat-records';
import type { Chats } from './chats';
import { brannocsChats, saltmarshChats, type Script, ternChats } from './scripts';

/** Adds about a dozen conversations to each large demo club. */
export function seedChats(world: World, chats: Chats): void {
  // The keys are club ids as `world` knows them. They are passed on unchanged to look up the teams
  // and members of each club.
  const scriptsByClub = { saltmarsh: saltmarshChats, tern: ternChats, brannocs: brannocsChats };
  for (const [club, scripts] of Object.entries(scriptsByClub)) {
    for (const script of scripts) {
      new ScriptedChat(world, chats, club, script).create();
    }
  }
  if (world.size === 'big') {
    addHugeChat(world, chats);
  }
}

/** A line of a script, such as `-2d 18:02 Wren (to "the draw"): Good luck!`. */
interface ScriptLine {
  speaker: string;
  text: string;
  /** A part of the message that this one quotes. */
  quotedText?: string;
  /** How many days ago the message was sent, and at which time. */
  daysAgo?: string;
  clockTime?: string;
  /** How many minutes ago the message was sent. */
  minutesAgo?: string;
}

/**
 * The time prefix is optional and has two forms, days with a clock time or minutes. For `-2d 18:02
 * Wren (to "the draw"): Good luck!` the groups are daysAgo `2`, clockTime `18:02`, speaker `Wren`,
 * quotedText `the draw` and text `Good luck!`. A speaker cannot contain a colon or an opening
 * bracket, because those end the name.
 */
const scriptLinePattern =
  /^(?:-(?<daysAgo>\d+)d (?<clockTime>\d+:\d+) |-(?<minutesAgo>\d+)m )?(?<speaker>[^:(]+?)(?: \(to "(?<quotedText>.+?)"\))?: (?<text>.*)$/;

/**
 * The empty defaults remain when a line doesn’t match the pattern, since spreading undefined adds
 * nothing.
 */
const parseLine = (line: string): ScriptLine => ({
  speaker: '',
  text: '',
  ...scriptLinePattern.exec(line)?.groups,
});

/** Most people who try the demo sign in as Noor Haddad. She has read everything, unless a script says otherwise. */
const MAIN_DEMO_PERSON = 'Noor';

/** Turns the lines of a script into messages, and marks who has read them. */
class ScriptedChat {
  private readonly dice: Dice;
  /**
   * Undefined when the script names no team, or one that the club doesn’t have. The chat then gets
   * no team label and no team members.
   */
  private readonly team;
  /** The time of the latest message. */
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

  create(): void {
    const { script } = this;
    const { people = [], mutedBy = [], archivedBy = [] } = script;
    // Unknown names drop out of the list, so a shorter list reveals that somebody is missing. With
    // three people of whom one has left, two ids remain, and the whole chat is skipped before
    // anything is stored.
    const peopleIds = people.flatMap((name) => this.findUserId(name) ?? []);
    // A person in the script may have left the club before the chats are created.
    const isSomebodyMissing = peopleIds.length < people.length;
    if (isSomebodyMissing) return;

    const chat = this.startChat(peopleIds);
    for (const line of script.lines.trim().split('\n')) {
      this.addLine(chat, parseLine(line.trim()));
    }
    // This has to wait until all lines are added, because unread messages are counted back from
    // the last one.
    this.markAsRead(chat);
    for (const name of mutedBy) {
      Object.assign(this.findChatMember(chat, name), { silent: true });
    }
    // By now the clock stands at the last line of the script, so the chat is archived at that
    // moment and not before its messages.
    for (const name of archivedBy) {
      Object.assign(this.findChatMember(chat, name), { archivedTimestamp: this.time });
    }
  }

  private startChat(peopleIds: number[]): Chat {
    const { script, world, club, team } = this;
    const match = this.findNextMatch();
    const playerIds = match ? selectedUserIdsOf({ world, club }, match.eventFixtureId) : [];
    // The order matters, as the first id becomes the creator: somebody named in the script if
    // there is anyone, otherwise a selected player, otherwise a team member. The set keeps a
    // person who is in several of these lists from joining twice.
    const userIds = [...new Set([...peopleIds, ...playerIds, ...this.findTeamMemberIds()])];
    const fields: Partial<Chat['record']> = {
      title: script.title ?? '',
      creatorId: userIds[0],
      conversationType: script.title ? 'Group' : 'Standard',
      broadcast: !!script.broadcast,
      labels: team && !script.isGroup ? [{ contactLabelId: team.teamId }] : null,
    };
    if (!script.title) {
      Object.assign(fields, { description: 'individual chat', image: '' });
    }
    // Overwrites the general title and type set above, so it must come after them. A chat titled
    // `Squad` for a match against `Tern` would become `Squad: Tern`.
    if (match) {
      fields.title = `${script.title}: ${match.opponent}`;
      fields.conversationType = 'SelectedTeam';
      fields.eventFixtureId = match.eventFixtureId;
    }

    // A chat with support is stored under the support club, although its other members are still
    // looked up in the club of the script.
    const isWithSupport = script.people?.includes('Support');
    const startedAt = daysFromToday(-400, 9);
    const chat = this.chats.startChat(isWithSupport ? support.club : club, userIds, fields, startedAt);
    // The link needs the conversation id, which exists only once the chat has been started.
    if (match) {
      linkChatToEvent({ world, club }, match.eventFixtureId, chat.record.conversationId);
    }
    return chat;
  }

  private findNextMatch(): StoredEvent | undefined {
    const { world, club, script } = this;
    const team = world.teamsOf(club).find(({ name }) => name === script.match);
    if (!team) return undefined;

    // Only fixtures of this team that start after the present moment count, and the earliest of
    // them wins. Without any, the result is undefined and the chat is created without a match.
    const futureMatches = [...eventsOf(world)(club).values()].filter(
      ({ eventType, startDate, contactLabelIds }) => {
        const isFutureMatch = eventType === 'Fixture' && startDate > Date.now();
        return isFutureMatch && contactLabelIds.includes(team.teamId);
      },
    );
    return futureMatches.sort((one, other) => one.startDate - other.startDate)[0];
  }

  private addLine(chat: Chat, line: ScriptLine): void {
    // The clock moves before the speaker is looked up. A line whose speaker is unknown adds no
    // message, but it still pushes later lines without a time further on.
    this.time = this.findTimeOf(line);
    const userAccountId = this.findUserId(line.speaker);
    if (!userAccountId) return;

    const poll = /^\[poll (.+)\]$/.exec(line.text)?.[1];
    if (poll) {
      this.addPoll(chat, userAccountId, poll);
    } else if (line.text === '[dispute]') {
      this.addDispute(chat, userAccountId);
    } else {
      this.addMessage(chat, userAccountId, line);
    }
  }

  /** Marks who has received and read the messages. Most people have read all of them. */
  private markAsRead(chat: Chat): void {
    const { messages } = chat;
    const lastMessage = messages.at(-1);
    if (!lastMessage) return;

    const readAt = lastMessage.sentTimestamp + MINUTE_MS;
    for (const member of chat.members) {
      const unreadCount = this.countUnreadBy(member);
      // With five messages of which two are unread, the index is 5 - 1 - 2 = 2, so the third
      // message is the last one read. If all five are unread, the index is -1, no message is found
      // and the id falls back to 0.
      const lastReadMessage = messages[messages.length - 1 - unreadCount];
      this.chats.markAsDelivered(chat, member, lastMessage.conversationMessageId, readAt);
      this.chats.markAsViewed(chat, member, lastReadMessage?.conversationMessageId ?? 0, readAt);
    }
  }

  private findChatMember(chat: Chat, name: string) {
    const userId = this.findUserId(name);
    // For somebody who isn’t in the chat this returns a new empty object, so muting or archiving
    // that person changes nothing.
    return chat.members.find(({ userAccountId }) => userAccountId === userId) ?? {};
  }

  /** When a message was sent. Without a time in the script, it follows soon after the previous message. */
  private findTimeOf({ daysAgo, clockTime, minutesAgo }: ScriptLine): number {
    // The value is text, so `0` counts as present and `-0d 09:30` means today. This form takes its
    // time exactly as written, even if that is earlier than the previous line.
    if (daysAgo) {
      const [hours, minutes] = clockTime?.split(':').map(Number) ?? [];
      return daysFromToday(-Number(daysAgo), hours, minutes);
    }
    if (minutesAgo) {
      // Keeps the line at least a minute after the previous one. If that was sent five minutes
      // ago, a line with `-10m` lands four minutes ago.
      return Math.max(this.time + MINUTE_MS, Date.now() - Number(minutesAgo) * MINUTE_MS);
    }
    return this.time + this.dice.between(20, 170) * 1000;
  }

  /** Adds a message with files, which the script writes as `[photo trophy]` or `[document Plan.pdf]`. */
  private addMessage(chat: Chat, userAccountId: number, { text, quotedText }: ScriptLine): void {
    // Searches from the newest message back, so the latest one containing the words is quoted. The
    // list is copied first because `reverse` would otherwise turn round the chat’s own messages.
    // An id of -1 below means that nothing is quoted.
    const quotedMessage = quotedText
      ? [...chat.messages].reverse().find(({ message }) => message.includes(quotedText))
      : undefined;
    // The tags become attachments and are then cut from the text: `[photo trophy] We won!` gives
    // one photo and the message `We won!`.
    const attachments = [...text.matchAll(/\[(photo|document) (.+?)\]/g)].map(([, kind, name = '']) =>
      kind === 'photo' ? this.createPhoto(name) : this.createDocument(name),
    );
    const newMessage = {
      userAccountId,
      message: text.replace(/\[(photo|document) .+?\]\s*/g, ''),
      quotedMessageId: quotedMessage?.conversationMessageId ?? -1,
      attachments,
    };
    this.chats.addMessage(chat, newMessage, this.time);
  }

  /** Adds an objection to a line of the person’s monthly statement. */
  private addDispute(chat: Chat, userAccountId: number): void {
    const resourceTags = [{ targetType: AUTO_PAY_DISPUTE, targetId: disputedStatementIdOf(this.world) }];
    this.chats.addMessage(chat, { userAccountId, message: DISPUTE_MESSAGE, resourceTags }, this.time);
  }

  /** Adds a poll such as `Question? | first answer=11 | second answer=3`, with the number of votes. */
  private addPoll(chat: Chat, userAccountId: number, poll: string): void {
    const { world, chats, time } = this;
    const [questionText = '', ...optionTexts] = poll.split(' | ');
    const pollQuestionId = world.nextId('poll');
    const remainingVoterIds = chat.members.map((member) => member.userAccountId);
    const options = optionTexts.map((optionText, orderIndex) => {
      const [answerText = '', voteCount = '0'] = optionText.split('=');
      const pollAnswerOptionId = world.nextId('pollAnswerOption');
      // Taking voters off the front of the shared list ensures that nobody votes twice, in line
      // with `allowMultipleAnswers: false`. With 12 members and counts of 11 and 3, the first
      // answer gets 11 votes and the second only the one that is left.
      const voterIds = remainingVoterIds.splice(0, Number(voteCount));
      const answers = voterIds.map((voterId) => ({
        pollAnswerId: world.nextId('pollAnswer'),
        pollQuestionId,
        pollAnswerOptionId,
        answeredById: voterId,
        userAccountId: voterId,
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
      pollAnswerOptions: options.map(({ option }) => option),
      pollAnswers: options.flatMap(({ answers }) => answers),
    });
    // The message carries only a fixed text. The tag with the question’s id is what ties it to the
    // poll stored above.
    const resourceTags = [{ targetType: 'POLL_QUESTION', targetId: pollQuestionId }];
    chats.addMessage(chat, { userAccountId, message: POLL_TIME_MESSAGE, resourceTags }, time);
  }

  private countUnreadBy({ userAccountId }: ChatMember): number {
    const { script, world, dice } = this;
    const firstName = world.accounts.get(userAccountId)?.firstName ?? '';
    // A number in the script takes precedence, even 0, and applies to everybody with that first
    // name. Otherwise the people named in the script and the main demo person have read
    // everything, while each of the others has a 15% chance of having missed the last message.
    const unreadCount = script.unread?.[firstName];
    if (unreadCount !== undefined) return unreadCount;

    const hasReadEverything = script.people?.includes(firstName) || firstName === MAIN_DEMO_PERSON;
    const hasMissedLastMessage = !hasReadEverything && dice.chance(0.15);
    return hasMissedLastMessage ? 1 : 0;
  }

  private createPhoto(name: string): Attachment {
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

  private createDocument(title: string): Attachment {
    const sessionEntityId = this.world.nextId('sessionEntity');
    // The random part gives each document its own path, so two with the same title don’t replace
    // each other. Storage receives a function that makes the PDF, not the finished file.
    const path = `chats/${randomUUID()}/document.pdf`;
    const createFile = () => {
      const heading = title.replace(/\.pdf$/, '');
      const paragraphs = ['Please read it before the weekend, and ask in the chat if anything is unclear.'];
      return new FileResponse('application/pdf', createPdf(heading, paragraphs));
    };
    storageOf(this.world).saveWhenNeeded(path, createFile);
    const sessionData = {
      sessionEntityId,
      title,
      resourceLocation: '/media/chats/document.svg',
      pdfUrl: path,
    };
    return { contentType: 'SessionEntity', contentId: sessionEntityId, sessionData };
  }

  /**
   * Finds a person by first name. A name such as "#2" stands for the second person in the list of the team’s members.
   * Without a team, it is the list of all members with an email address. “Support” is Brivel’s support.
   */
  private findUserId(name: string): number | undefined {
    if (name === 'Support') return support.userAccountId;

    const { world, club, team } = this;
    const memberIds = world
      .members(club)
      .filter(({ waiting }) => !waiting)
      .map(({ userAccountId }) => userAccountId);
    if (name.startsWith('#')) {
      const candidateIds = team
        ? this.findTeamMemberIds()
        : memberIds.filter((id) => world.accounts.get(id)?.email);
      // The number is used as an index from zero that wraps round: with five candidates, `#2` and
      // `#7` both give index 2. An empty list yields undefined.
      const position = Number(name.slice(1)) % candidateIds.length;
      return candidateIds.at(position);
    }
    return memberIds.find((id) => world.accounts.get(id)?.firstName === name);
  }

  /** The adults on the team who have an email address. */
  private findTeamMemberIds(): number[] {
    const { team, world, club } = this;
    if (!team) return [];

    const teamMembers = world
      .members(club)
      .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => teamId === team.teamId));
    return teamMembers
      .map(({ userAccountId }) => userAccountId)
      .filter((id) => {
        // A member without an account gets an empty object here, and so is left out for having no
        // email address.
        const { email, dob } = world.accounts.get(id) ?? {};
        return email && isAdult(ageOf(dob));
      });
  }
}

/**
 * Both the bar and the line break separate sentences, which makes 15 of them. The lines start at
 * the margin because any indentation would become part of a sentence.
 */
const chatter =
  `Good luck everybody!|Who has the spare bibs?|I’m running ten minutes late|Great game today 👏|Same time next week?
Pitch 2 is waterlogged again|Can somebody bring the corner flags?|Happy birthday!! 🎂|I’ll be there|Not me this week, sorry
We need one more driver|Thanks for the oranges|Did anybody find a grey hoodie?|The gate code has changed, ask Gwen|What a save`.split(
    /[|\n]/,
  );

const HUGE_CHAT_MESSAGES = 10_000;

/** Adds a conversation with 10,000 messages, such as a very large club may have after some years. */
function addHugeChat(world: World, chats: Chats): void {
  const dice = new Dice(HUGE_CHAT_MESSAGES);
  const members = world.members('saltmarsh').filter(({ waiting }) => !waiting);
  const userIds = members.map(({ userAccountId }) => userAccountId).slice(0, 40);
  const startedAt = daysFromToday(-1000);
  const chat = chats.startChat('saltmarsh', userIds, { title: 'Everybody’s touchline' }, startedAt);
  // Comes to 8,631,360 milliseconds, or nearly two and a half hours. Spreading the messages over
  // 999 of the 1,000 days puts the last one about a day ago, so none lies in the future.
  const timeBetweenMessages = (999 * DAY_MS) / HUGE_CHAT_MESSAGES;
  for (let index = 0; index < HUGE_CHAT_MESSAGES; index++) {
    const sentences = Array.from({ length: dice.between(1, 3) }, () => dice.pick(chatter));
    const isReply = dice.chance(0.05);
    const quotedMessageId = isReply ? chat.messages.at(-2)?.conversationMessageId : -1;
    const newMessage = { userAccountId: dice.pick(userIds), message: sentences.join('. '), quotedMessageId };
    chats.addMessage(chat, newMessage, startedAt + index * timeBetweenMessages);
  }

  const lastMessageId = chat.messages.at(-1)?.conversationMessageId ?? 0;
  for (const member of chat.members) {
    // Subtracts from the id rather than counting messages, so the last three stay unread for
    // everybody as long as the ids in this chat are consecutive.
    chats.markAsViewed(chat, member, lastMessageId - 3);
  }
}
