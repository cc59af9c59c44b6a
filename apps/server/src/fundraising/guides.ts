import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { createPdf } from '../demo/pdf';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { outsidePage } from './outside-page';

const guides: Record<string, [heading: string, ...paragraphs: string[]]> = {
  lottery: [
    'A lottery for the club',
    'Members and their neighbours buy a ticket that renews every month. Half of each five pounds stays with the club, the rest pays for the prizes and for running the draw.',
    'A licensed lottery office sells the tickets, holds the draw and pays the winners. The club needs no licence of its own and touches no cash.',
    'Forty players bring a club about twelve hundred pounds a year: a set of floodlight bulbs, a season of balls and bibs, and some left for the bus.',
  ],
  'first-steps': [
    'First steps with the lottery',
    '1. The committee agrees what the money is for. People buy tickets for a new roof, not for “funds”.',
    '2. One person looks after it. That takes an hour a month.',
    '3. Ask for the lottery on the Funds page. The ticket page is ready within a week.',
    '4. Tell the members: first the team captains in person, then everybody by email, with the poster on the door of the clubhouse.',
  ],
  checklist: [
    'Checklist for the first month',
    '• The ticket page names what the money is for.',
    '• The poster hangs where people wait: at the bar, in both changing rooms, at the pitch.',
    '• Direct-debit forms lie on the bar for who doesn’t like to pay online.',
    '• Each captain has played a ticket and said so in the team’s chat.',
    '• The first winner has been on the newsfeed, with a picture.',
  ],
  pellam: [
    'How Pellam got its lights back',
    'When the lights at Pellam failed in November, training moved to a car park. The repair was to cost more than the club took in a year.',
    'Two parents started a lottery. They put the broken lamp on the bar and wrote the missing sum on it in chalk, new every Friday.',
    'By spring 112 people were playing, most of them not members. The lights went on again on the last Thursday in March, and the lottery has paid for the minibus ever since.',
  ],
};

const questions = [
  ['Who may play?', 'Everybody over 18 who lives in the country, whether in the club or not.'],
  ['When is the draw?', 'Every Saturday evening. Winners get an email and need do nothing.'],
  ['What does the club get?', 'Half of every ticket, once a month, with a list of who played.'],
  ['How does somebody stop?', 'With the link at the foot of each month’s receipt.'],
];

const paper = async (name: string) =>
  new FileResponse(
    'application/pdf',
    await readFile(fileURLToPath(new URL(`./papers/${name}.pdf`, import.meta.url))),
  );

/**
 * An email about the lottery. The spaces at the beginning of its lines are removed, because the same text is also sent
 * without HTML.
 */
const mail = (top: string, colour: string, link: string) =>
  `<!doctype html>
<html lang="en">
  <head><title>The club’s lottery</title></head>
  <body style="margin: 0">
    <div style="max-width: 560px; margin: 0 auto; padding: 24px">
      ${top}
      <p style="font-size: 26px; font-weight: 800">A ticket for you, a goal for the club</p>
      <p>Our lottery costs five pounds a month. Half of it stays here and pays for pitches, balls and the bus.</p>
      <p>The draw is every Saturday, and winners get an email.</p>
      <p><a href="${link}" style="color: ${colour}; font-weight: 700">Buy a ticket</a></p>
      <p style="font-size: 13px">For everybody over 18. Stop whenever you like.</p>
    </div>
  </body>
</html>`.replace(/^ +/gm, '');

const clubMail = mail(
  '<p><img src="!logo" alt="" width="72"></p><p style="color: !clubColour; font-weight: 700">!clubTitle</p>',
  '!clubColour',
  '!lotteryLink',
);
const marketingMail = mail(
  '<p><img src="[heroImageUrl]" alt="" width="512"></p>',
  '#ff0000',
  '[clublotterylink]',
);

/** Stands in for Brivel’s published guides about fundraising. */
export const guidePages: Paths = {
  'GET /static/drills/Other/email/week/pdf/LotteryPoster.pdf': () => paper('poster'),
  'GET /static/drills/Other/email/week/pdf/blankLotteryDD.pdf': () => paper('direct-debit'),
  'GET /vel/templates/brivel/lottery/clubEmail': () => clubMail,
  'GET /static/brivel/email-template/lottery-marketing.html': () => marketingMail,
  'GET /static/fundraising/': ({ subpath }) => {
    if (subpath === 'questions') {
      const items = questions.map(([question, answer]) => `<h2>${question}</h2><p>${answer}</p>`);
      return outsidePage('Questions about the lottery', 'And what clubs were told.', items);
    }
    if (subpath === 'rewards') {
      return outsidePage('BrivelRewards', 'What members buy online brings their club a share.', [
        'The extension for your browser looks for vouchers while you shop, and tells the shop which club you are from.',
        'The shop pays a commission. It goes to the club; you pay no more than anybody else.',
      ]);
    }
    if (subpath === 'blog') {
      return outsidePage('Start Fundraising Now!', 'What clubs did in their first week with BrivelRewards.', [
        'Activate it yourself first, and show it at training on your own phone.',
        'Say what the money is for, and set a target that the club can reach in one season.',
      ]);
    }
    if (subpath === 'talk') {
      return outsidePage('A prize makes giving easier', 'The recording of our talk on club lotteries.', [
        'The local server has no recording to play.',
      ]);
    }

    const guide = guides[subpath.replace('.pdf', '')];
    refuseUnless(guide, 'We can’t find this document');
    const [heading, ...paragraphs] = guide;
    return new FileResponse('application/pdf', createPdf(heading, paragraphs));
  },
};
