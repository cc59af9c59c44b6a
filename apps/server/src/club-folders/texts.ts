/** The texts of the demo documents, by words in their titles. */
const paragraphsByTitle: [RegExp, string[]][] = [
  [
    /safeguard|conduct|equality/i,
    [
      'Everybody who comes to the club has the right to enjoy their sport, to be safe and to be listened to.',
      'Players respect the referee and the other team. Parents cheer for everybody and leave the coaching to the coaches. Coaches put the child before the result.',
      'If something worries you, talk to our welfare officer, in person or with a message in the app. Nobody gets into trouble for asking.',
    ],
  ],
  [
    /week|drill|warm-up|fitness|goalkeeping/i,
    [
      'You need eight cones, a ball for every two players, and bibs in two colours.',
      'Mark out a square of twenty by twenty steps. Two players in the middle try to win the ball. The others try to keep it, with two touches at most. Swap every ninety seconds.',
      'Make it harder with a smaller square or a single touch. Make it easier with one defender.',
      'Look for players who check over their shoulder before the ball comes, and who talk to each other.',
    ],
  ],
  [
    /emergency|first aid/i,
    [
      'The first aid kit is behind the bar. There’s a second one in the container by the top pitch. The defibrillator is on the wall by the front door.',
      'In an emergency one adult stays with the player, one calls for an ambulance, and one opens the gate on Harbour Lane.',
      'Afterwards, write down what happened and tell the parents the same day.',
    ],
  ],
  [
    /minutes|budget|constitution|fines/i,
    [
      'Present: the committee and eleven members. The minutes of the last meeting were agreed.',
      'The floodlights are paid for. The boiler is not. The treasurer asks for two quotes before the end of the month.',
      'The next meeting is on the first Tuesday, at half past seven in the clubhouse.',
    ],
  ],
  [
    /rota|times|itinerary|day|tour/i,
    [
      'Please be there thirty minutes early, and bring water and a warm layer.',
      'Monday: juniors from half past five. Tuesday: first teams from seven. Thursday: everybody else, on whatever isn’t under water.',
      'If you can’t make it, swap with somebody and say so in the chat.',
    ],
  ],
];

/**
 * These paragraphs stand in for any title that matches no pattern in `paragraphsByTitle`, so they
 * have to suit every subject. A title such as “Parking” gets them.
 */
const defaultParagraphs = [
  'This page is kept up to date by the committee. If something on it is wrong, tell any of us.',
  'You’ll find us at the end of Harbour Lane. Please park on the left. The right side belongs to the rowing club, and they do notice.',
  'Boots off at the door, please.',
];

/**
 * The first matching pattern wins, so the order of `paragraphsByTitle` matters: “First aid rota”
 * gets the first aid text, because that entry comes before the one with `rota`. The patterns
 * ignore case and also match inside longer words, so “Tournament” matches `tour`. Keep the `g`
 * flag off them, because `test` would then remember its position between calls. If nothing
 * matches, `find` returns undefined, the empty list leaves `paragraphs` undefined, and the default
 * applies. The result starts with `club` as a paragraph of its own, so “Parking” gives four
 * paragraphs. It is a new array each time, and changing it leaves the shared texts as they are.
 */
export function documentParagraphs(title: string, club: string): string[] {
  const [, paragraphs = defaultParagraphs] = paragraphsByTitle.find(([words]) => words.test(title)) ?? [];
  return [club, ...paragraphs];
}
