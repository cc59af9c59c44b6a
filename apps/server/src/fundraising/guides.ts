/*
 * Serves the fundraising material: printed papers, email templates, web pages and guides. The
 * papers are read from disk, while the guides are turned into PDF files from the texts below when
 * somebody asks for them. The two emails share one layout and are built once, when the module
 * loads. For the general fundraising path, a web page with the requested name wins over a guide,
 * and an unknown name is refused.
 */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { createPdf } from '../demo/pdf';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { externalPage } from './outside-page';

/**
 * Each key is the guide’s file name without its ending, so "first-steps" answers a request for
 * "first-steps.pdf". The first string becomes the heading and the others become paragraphs. A key
 * that also exists in webPages would never be reached here.
 */
const guides: Record<string, [heading: string, ...paragraphs: string[]]> = {
  lottery: [
    'A lottery for the club',
    'Members and their neighbours buy a ticket that renews every month. Half of every £5 goes to the club. The rest pays for the prizes and for running the draw.',
    'A licensed lottery office sells the tickets, holds the draw and pays the winners. The club doesn’t need its own licence and never handles any cash.',
    'With forty players, a club raises about £1,200 a year. That pays for new floodlight bulbs, a season’s balls and bibs, and part of the minibus.',
  ],
  'first-steps': [
    'First steps with the lottery',
    '1. Agree in the committee what the money is for. People buy tickets for a new roof, not for “funds”.',
    '2. Choose one person to look after it. It takes about an hour a month.',
    '3. Ask for the lottery on the Funds page. The ticket page is ready within a week.',
    '4. Tell your members. Talk to the team captains first, then email everybody and put the poster on the clubhouse door.',
  ],
  checklist: [
    'Checklist for the first month',
    '• The ticket page says what the money is for.',
    '• There are posters where people wait: at the bar, in both changing rooms and by the pitch.',
    '• There are direct debit forms at the bar for people who don’t like paying online.',
    '• Every captain has bought a ticket and told the team in its chat.',
    '• The first winner’s photo has been posted on the newsfeed.',
  ],
  pellam: [
    'How Pellam got its lights back',
    'When the lights at Pellam failed in November, training moved to a car park. The repair would have cost more than the club earned in a year.',
    'Two parents started a lottery. They put the broken lamp on the bar. Every Friday they chalked on it how much money was still missing.',
    'By spring, 112 people were playing, and most of them weren’t even members. On the last Thursday in March, the lights came back on. The lottery has paid for the minibus ever since.',
  ],
};

/**
 * Pairs of a question and its answer. They’re put between HTML tags below as they stand, so a
 * character such as "<" would have to be written as an entity.
 */
const questions = [
  ['Who can play?', 'Anybody over 18 who lives in the UK. You don’t have to be a member.'],
  ['When is the draw?', 'Every Saturday evening. Winners get an email and don’t have to do anything.'],
  ['What does the club get?', 'Half of every ticket. It’s paid once a month, with a list of the players.'],
  ['How can I stop playing?', 'Use the link at the bottom of your monthly receipt.'],
];

/**
 * Maps the last part of the path to a page. The title, the introduction and the items are handed
 * to externalPage separately, and the items for the questions already contain their own markup.
 */
const webPages = new Map([
  [
    'questions',
    {
      title: 'Questions about the lottery',
      about: 'Here are the answers clubs ask for most.',
      items: questions.map(([question, answer]) => `<h2>${question}</h2><p>${answer}</p>`),
    },
  ],
  [
    'rewards',
    {
      title: 'BrivelRewards',
      about: 'When members shop online, their club earns money.',
      items: [
        'The browser extension finds vouchers while you shop, and tells the shop which club you support.',
        'The shop then pays your club a commission. You don’t pay any extra.',
      ],
    },
  ],
  [
    'blog',
    {
      title: 'Start Fundraising Now!',
      about: 'What to do in your first week with BrivelRewards.',
      items: [
        'Activate it yourself first. Then show it to people at training on your own phone.',
        'Tell people what the money is for, and set a target your club can reach in one season.',
      ],
    },
  ],
  [
    'talk',
    {
      title: 'People give more when there’s a prize',
      about: 'The recording of our talk about club lotteries.',
      items: ['The local server has no recording to play.'],
    },
  ],
]);

async function pdfFile(name: string): Promise<FileResponse> {
  // The path is resolved from this module’s location, not from the directory in which the server
  // was started. So the papers folder has to stay beside the module when either of them moves.
  const path = fileURLToPath(new URL(`./papers/${name}.pdf`, import.meta.url));
  // The file is read again for each request, so a replaced paper is served without a restart. If
  // it’s missing, the promise is rejected.
  return new FileResponse('application/pdf', await readFile(path));
}

/**
 * An email about the lottery. The spaces at the beginning of its lines are removed, because the same text is also sent
 * without HTML.
 */
const lotteryEmail = (top: string, colour: string, link: string) =>
  `<!doctype html>
<html lang="en">
  <head><title>The club’s lottery</title></head>
  <body style="margin: 0">
    <div style="max-width: 560px; margin: 0 auto; padding: 24px">
      ${top}
      <p style="font-size: 26px; font-weight: 800">A ticket for you, a goal for the club</p>
      <p>Our lottery costs £5 a month. Half of it goes to the club, to pay for pitches, balls and the minibus.</p>
      <p>The draw is every Saturday, and winners get an email.</p>
      <p><a href="${link}" style="color: ${colour}; font-weight: 700">Buy a ticket</a></p>
      <p style="font-size: 13px">You must be over 18 to play. You can stop at any time.</p>
    </div>
  </body>
</html>`.replace(/^ +/gm, '');

/**
 * The words that begin with "!" are placeholders, and they’re still in the text when it is served.
 * "!clubColour" is passed twice, for the club’s title and for the link, so both take the same
 * colour once it’s filled in.
 */
const clubMail = lotteryEmail(
  '<p><img src="!logo" alt="" width="72"></p><p style="color: !clubColour; font-weight: 700">!clubTitle</p>',
  '!clubColour',
  '!lotteryLink',
);
/**
 * This template marks its placeholders with square brackets instead, so the two notations can’t be
 * swapped. Its link colour is a fixed value, not a placeholder.
 */
const marketingMail = lotteryEmail(
  '<p><img src="[heroImageUrl]" alt="" width="512"></p>',
  '#ff0000',
  '[clublotterylink]',
);

/** Stands in for Brivel’s published guides about fundraising. */
export const guidePages: Paths = {
  'GET /static/drills/Other/email/week/pdf/LotteryPoster.pdf': () => pdfFile('poster'),
  'GET /static/drills/Other/email/week/pdf/blankLotteryDD.pdf': () => pdfFile('direct-debit'),
  'GET /vel/templates/brivel/lottery/clubEmail': () => clubMail,
  'GET /static/brivel/email-template/lottery-marketing.html': () => marketingMail,
  'GET /static/fundraising/': ({ subpath }) => {
    // Web pages are matched by the exact name, without removing an ending.
    const webPage = webPages.get(subpath);
    if (webPage) return externalPage(webPage.title, webPage.about, webPage.items);

    // The ending is optional here: "lottery.pdf" and "lottery" find the same guide.
    const guide = guides[subpath.replace('.pdf', '')];
    // This has to come before the guide is split into heading and paragraphs, because an unknown
    // name gives undefined.
    refuseUnless(guide, 'We can’t find this document');
    const [heading, ...paragraphs] = guide;
    return new FileResponse('application/pdf', createPdf(heading, paragraphs));
  },
};
