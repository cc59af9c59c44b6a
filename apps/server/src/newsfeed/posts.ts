/*
 * Holds the written content of the feeds of three demo clubs as plain data, without any logic. An
 * entry has either `when` or `match`, so times are relative and the feed looks recent whenever the
 * demo starts. People, teams and pictures are given by name or caption and not by id, so a changed
 * name has to be changed here as well.
 */
import type { LinkData } from '@common/wire/newsfeed';

/** A post of the demo. `demo-feed.ts` finds the people, pictures and matches for it. */
export interface DemoPost {
  by: string;
  text: string;
  /**
   * When the post was published: days ago, hour and minute. Posts about a match don’t need this, because they appear
   * after the match.
   */
  when?: [days: number, hour: number, minute?: number];
  /** The team whose last match the post is about. */
  match?: string;
  team?: string;
  /** Captions of pictures in the club’s library, or the kind of a video. */
  pictures?: string[];
  /** The number of reactions of each kind. */
  reactions?: Record<number, number>;
  comments?: string[];
  /**
   * Title and description are written out here, so the preview doesn’t depend on the linked page.
   */
  link?: LinkData;
}

/**
 * The ids of the reaction types, matched to the names by position: inserting or moving a name
 * shifts the ids of those after it. The names serve as computed keys below, so `{ [like]: 21,
 * [cool]: 6 }` becomes `{ 1000: 21, 1005: 6 }`, which means 21 reactions of one kind and 6 of
 * another.
 */
const [like, win, quality, strong, funny, cool] = [1000, 1001, 1002, 1003, 1004, 1005];

/**
 * Entries with `when` run from new to old: `[0, 8, 40]` is today at 8:40, `[27, 12, 0]` is noon 27
 * days ago. Captions in `pictures` may repeat, even within one post, as “Cup winners” does, while
 * `walk-on` is a kind of video. The tests use this club: one deletes the author of the trophy
 * post, and another needs a post with at least two comments.
 */
export const saltmarshPosts: DemoPost[] = [
  {
    by: 'Gwenllian',
    when: [0, 8, 40],
    text: 'The floodlights are back. All four of them, for the first time since March. Come and see them on Friday: kettle on from six, and Bo has promised flapjacks.',
    pictures: ['The pitch has never looked better'],
    reactions: { [like]: 21, [cool]: 6 },
    comments: [
      'Bo: I promised to think about flapjacks.',
      'Maëlle: We heard flapjacks',
      'Noor: Sami has already told his whole class',
    ],
  },
  {
    by: 'Oluwaseun',
    match: 'Under 12 Otters',
    text: 'What a second half! Two down to injuries, one sock missing, still singing on the way home. Thank you to everyone who brought oranges.',
    pictures: ['Pressing high from the first minute'],
    reactions: { [quality]: 18, [strong]: 7 },
    comments: [
      'Noor: Sami has not stopped talking since',
      '#24: Best drive home of the season',
      'Oluwaseun: If anybody finds a blue sock, it is Noah’s',
      '#31: It is in our car. So is the other one.',
    ],
  },
  {
    by: 'Maëlle',
    match: 'Women’s 2nds',
    text: 'Mud to the eyebrows and not one of you stopped running. Chips were earned.',
    pictures: ['First session after the break', 'Player of the match', 'What a crowd for the derby'],
    reactions: { [like]: 9, [strong]: 12, [funny]: 3 },
    comments: ['Wren: My boots are still in the bath', 'Jó: My shins have resigned again'],
  },
  {
    by: 'Mateusz',
    when: [3, 19, 15],
    text: 'Walk-on films for the Men’s 2nds are done. Some of you should consider the stage.',
    pictures: ['walk-on'],
    reactions: { [funny]: 14, [like]: 5 },
    comments: ['#12: I asked for the other take'],
  },
  {
    by: 'Wren',
    when: [4, 21, 5],
    text: 'Found behind the tea urn: a trophy from 1987, one left glove and a very polite spider. Does anybody remember what we won?',
    reactions: { [funny]: 16, [win]: 4 },
    comments: [
      'Gwenllian: The raft race. We do not talk about the raft.',
      'Noor: We need to talk about the raft',
    ],
  },
  {
    by: '@Under 14 Herons',
    match: 'Under 14 Herons',
    text: 'New captain, new kit, same old bus. Well played, Herons.',
    pictures: ['New kit day', 'Ready for the new season'],
    reactions: { [like]: 13, [cool]: 2 },
  },
  {
    by: 'Gwenllian',
    when: [6, 10, 0],
    text: 'How to look after a grass pitch in winter, for everybody who asked why we were out with forks at seven in the morning.',
    reactions: { [like]: 8 },
    link: {
      title: 'Winter care for grass pitches',
      description: 'Why air matters more than water, and what twenty people with garden forks can do.',
      requestedUrl: 'https://pitches.example/winter-care',
    },
  },
  {
    by: 'Bo',
    when: [8, 18, 30],
    text: 'The raffle made enough for two new goals. Thank you, and sorry to whoever won the marrow.',
    reactions: { [win]: 19, [like]: 11, [funny]: 5 },
    comments: ['Maëlle: It has a name now'],
  },
  {
    by: '@Women’s 1sts',
    when: [11, 17, 45],
    text: 'Cup winners. We will be insufferable until at least Thursday.',
    pictures: [
      'Cup winners',
      'We did it!',
      'Hat-trick!',
      'What a crowd for the derby',
      'Cup winners',
      'New kit day',
    ],
    reactions: { [win]: 31, [quality]: 12, [like]: 9 },
    comments: ['Gwenllian: Make it Friday', 'Mateusz: Deserved!', '#40: The best day'],
  },
  {
    by: 'Jó',
    when: [14, 9, 20],
    text: 'Lost on Saturday: a bicycle lamp, red, loved. Found on Saturday: three water bottles.',
    reactions: { [like]: 3 },
  },
  {
    by: 'Oluwaseun',
    when: [19, 20, 0],
    text: 'Frost again tomorrow. Otters train in the hall, bring indoor shoes.',
    pictures: ['Frost on the far side'],
    reactions: { [like]: 6 },
  },
  {
    by: 'Gwenllian',
    when: [27, 12, 0],
    text: 'Welcome to the eleven people who joined us this month. The clubhouse door sticks: lift, then push.',
    reactions: { [like]: 24, [funny]: 8 },
  },
];

/**
 * Some people and captions also appear in the other club’s posts, such as Wren and “New kit day”.
 * They have to be found in this club too, so check both lists before you rename one. The first
 * post has no `when`, because its time comes from the last match of the team.
 */
export const ternPosts: DemoPost[] = [
  {
    by: 'Wren',
    match: 'Netball Firsts',
    text: 'Four quarters, one heartbeat. Thank you to the drummers on the balcony.',
    pictures: ['Player of the match'],
    reactions: { [like]: 15, [strong]: 6 },
    comments: ['Maëlle: I cannot feel my arms', 'Noor: You were both brilliant'],
  },
  {
    by: '@Walking Netball',
    when: [3, 11, 30],
    text: 'Walking netball is full for the first time. We are looking for a second hour and a bigger teapot.',
    reactions: { [like]: 12, [cool]: 3 },
    comments: ['#9: I have a teapot'],
  },
  {
    by: '@Women’s Basketball',
    when: [7, 20, 10],
    text: 'We did it. No notes.',
    pictures: ['We did it!', 'Second half, against the wind'],
    reactions: { [win]: 18 },
  },
  {
    by: '@Mini Terns',
    when: [12, 17, 0],
    text: 'New bibs, chosen by the Mini Terns. They are very, very yellow.',
    pictures: ['New kit day'],
    reactions: { [funny]: 9, [like]: 7 },
  },
];

/**
 * The smallest feed, with one post about a match and one with a fixed time. The second has neither
 * pictures nor comments: such fields are left out, not set to empty lists, so code that reads a
 * `DemoPost` must expect them to be missing.
 */
export const brannocsPosts: DemoPost[] = [
  {
    by: 'Oluwaseun',
    match: 'Year 7 Football',
    text: 'Well played, Year 7. Shin pads go home with the person who wore them, please.',
    pictures: ['The squad before the cup tie'],
    reactions: { [like]: 10 },
    comments: ['Noor: Noted'],
  },
  {
    by: '@Year 8 Football',
    when: [5, 15, 45],
    text: 'Practice moves to the top field until the holidays.',
    reactions: { [like]: 4 },
  },
];
