/** A conversation of the demo. `ScriptedChat` in `demo.ts` turns its lines into messages. */
export interface Script {
  /** The title of a group. One-to-one chats have none. */
  title?: string;
  /**
   * The members by their first names. "#2" stands for the second person in the list of members. The first one has
   * started the conversation.
   */
  people?: string[];
  /** Adds all adults on this team. */
  team?: string;
  /** Whether the chat is only for these people. Otherwise, everybody who joins the team later is added to it. */
  isGroup?: boolean;
  /** Adds everybody who is selected for this team’s next match. */
  match?: string;
  /**
   * In the chats that set this, the first person in `people` writes all the lines and the others
   * only read: Gwenllian in “Club news”, Wren in “Association news” and Oluwaseun in “School sport
   * news”. Keep to that pattern when you add a line to one of them.
   */
  broadcast?: boolean;
  /** How many messages each of these people hasn’t read. */
  unread?: Record<string, number>;
  /**
   * First names, as in `people`. Muting belongs to a person and not to the chat: “Kit orders” is
   * muted by Noor, but not by Wren or Maëlle, who are in it too.
   */
  mutedBy?: string[];
  /**
   * Also a choice of each person, so a chat can be archived for some members and not for others.
   * “Cup final 2025” names Noor and Oluwaseun, but not “#5” and “#14”. The chats that use this are
   * the oldest in their lists, at 30, 40 and 200 days.
   */
  archivedBy?: string[];
  /**
   * One message per line, oldest first, as “when sender: text”. The time is either days back with
   * a clock time (“-4d 20:11”) or minutes back (“-170m”). A line may leave it out, but the first
   * line of each script has one. The first colon followed by a space ends the sender, so the text
   * may contain more colons. `(to "…")` after a sender marks a reply and quotes the earlier
   * message. A tag in square brackets stands for a photo, document, poll or dispute, and text may
   * follow it. The template strings keep their line breaks and indentation, so a reader of `lines`
   * has to cope with both.
   */
  lines: string;
}

/**
 * These scripts show nearly every option of `Script`. “Women’s 2nds” takes its members from the
 * team and stays open to people who join later, while “Under 12 Otters parents” adds `isGroup` and
 * so keeps the members it has. “Match day” combines three named people with those selected for a
 * match. It refers to the same team as the first script, so a new team name has to be changed in
 * both. The starter of a chat needn’t write first: Gwenllian comes first in `people` in the chat
 * where Noor opens with `[dispute]`, the only such tag in the scripts.
 */
export const saltmarshChats: Script[] = [
  {
    title: 'Women’s 2nds',
    team: 'Women’s 2nds',
    unread: { Noor: 2 },
    lines: `
      -4d 20:11 Maëlle: Brilliant tonight, all of you. Ice those shins 🧊
      Jó: My shins have resigned
      -4d 20:32 Wren: [photo trophy] Found this behind the tea urn. Are we… champions of 1987?
      Noor (to "champions of 1987"): We are keeping it
      -170m Maëlle: Who needs a lift on Saturday? It will be muddy, bring a bag for your boots 🥾
      Maëlle: I have three seats
      -165m Noor: Me please! And Wren if there is space
      Noor: We can be at the old ferry stop
      -157m Wren: Yes!! Saved my knees 🙏
      Wren: [poll Tea after the match? | Chips at the pier=11 | Soup in the clubhouse=3]
      -148m Noor (to "🗳"): Chips. Always chips.
      -126m Maëlle: I can take three in the car, leaving at half twelve
      Jó: I’ll cycle and regret it`,
  },
  {
    people: ['Oluwaseun', 'Noor'],
    lines: `
      -6d 17:40 Oluwaseun: Sami was superb in goal today. He has asked for bigger gloves!
      Noor: He sleeps in them 😄
      -129m Noor: Is training still on the top pitch?
      -128m Oluwaseun: Yes, top pitch at seven. Bring a warm layer, it’s breezy up there`,
  },
  {
    title: 'Club news',
    people: ['Gwenllian', 'Noor', 'Maëlle', 'Oluwaseun', 'Bo', 'Wren', 'Jó', 'Mateusz', '#20', '#24', '#31'],
    broadcast: true,
    unread: { Noor: 1, Bo: 1 },
    lines: `
      -8d 10:00 Gwenllian: The clubhouse is open from nine on Saturday. Bacon rolls until they’re gone.
      -3d 12:15 Gwenllian: [document Winter pitch rota.pdf] The pitch rota for the winter is out.
      -200m Gwenllian: Floodlights are on for Friday!`,
  },
  {
    title: 'Under 12 Otters parents',
    team: 'Under 12 Otters',
    isGroup: true,
    mutedBy: ['Noor'],
    lines: `
      -2d 18:31 Oluwaseun: Team sheet for Sunday is in the calendar. Kick-off is early, sorry!
      #3: Ten past eight in the rain. Lovely
      Noor: I’ll bring the flask
      -1d 13:18 #4: One blue sock found, size 3
      #5: That has been ours since September
      -300m #4: [photo sock] It has a friend now`,
  },
  {
    people: ['Bo', 'Noor'],
    lines: `
      -5d 09:04 Bo: Your match fee for the cup game is through, thank you
      Noor: That was quick! See you on Sunday
      -5d 09:20 Bo: 👍`,
  },
  {
    title: 'Tour committee',
    people: ['Maëlle', 'Noor', 'Wren', 'Jó', 'Oluwaseun', 'Mateusz', '#12', '#13'],
    lines: `
      -7d 19:00 Maëlle: Right. Lisbon or Llandudno?
      Mateusz: Is there a wrong answer
      Wren: There is a cheap answer
      -6d 12:02 Maëlle: [poll Which weekend for the tour? | The first in May=5 | The last in May=2]`,
  },
  {
    people: ['Gwenllian', 'Noor'],
    lines: `
      -7d 19:20 Noor: [dispute]
      Gwenllian: So sorry, that was ours to check. It will be off your statement
      -6d 08:47 Gwenllian: Are you opening up on Sunday, dear?
      Noor: Yes, eight o’clock
      Noor: The spare keys are in the tea tin`,
  },
  {
    people: ['Maëlle', 'Noor'],
    lines: `
      -9d 21:14 Maëlle: Fancy the armband on Saturday?
      Noor: Me?! Yes. Yes please
      Maëlle: It itches. You’ll love it`,
  },
  {
    title: 'Match day',
    people: ['Maëlle', 'Noor', 'Wren'],
    match: 'Women’s 2nds',
    lines: `
      -1d 18:00 Maëlle: The squad is in the calendar. Meet an hour before the start, and bring both shirts
      Wren: [photo boots] Cleaned and ready
      -1d 18:26 Noor: First aid kit is packed, I’ll be by the dugout`,
  },
  {
    people: ['Support', 'Noor'],
    lines: `
      -12d 10:12 Noor: Hello! Can Sami have a profile without an email address?
      -12d 10:31 Support: He can. His profile hangs on yours, so everything for him comes to you.
      Noor: Perfect, thank you`,
  },
  {
    title: 'Quiz and curry night',
    people: ['Jó', 'Noor', 'Wren', 'Maëlle', 'Bo', 'Gwenllian', '#50', '#51'],
    unread: { Gwenllian: 3 },
    lines: `
      -3d 17:20 Jó: Team names, please. No puns about goalkeepers
      Wren: Let’s Get Quizzical
      Bo: Nets and Cheese
      -2d 08:15 Gwenllian: The curry is ordered for sixty. I have told them “medium”, and I have told them twice.`,
  },
  {
    title: 'Summer barbecue',
    people: ['Gwenllian', 'Noor', 'Bo', 'Mateusz', '#60', '#61'],
    archivedBy: ['Noor'],
    lines: `
      -40d 16:00 Gwenllian: Thank you all. There are eleven salads left, please collect them
      Mateusz: [photo barbecue] Before it went wrong`,
  },
];

/**
 * Chats without a title have exactly two people. In the scripts with a `people` list, whoever
 * writes a line is also in that list, so add a new sender there as well. A sender can be a number
 * too: “#30” starts “Basketball coaches” and writes its first line. Such numbers are positions in
 * the list of members, so putting somebody in front of the thirtieth member would give these lines
 * to another person. A name after `[photo …]` must be a key of `scenes` in `photos.ts`, such as
 * `court` or `boots`, because `drawChatPhoto` returns undefined for others.
 */
export const ternChats: Script[] = [
  {
    title: 'Netball Firsts',
    team: 'Netball Firsts',
    unread: { Maëlle: 1 },
    lines: `
      -2d 19:40 Wren: Court 3 tomorrow, the roof over 1 is leaking again
      #2: Bringing a towel for me and one for the court
      Maëlle: I’ll take goal defence if nobody minds
      -90m Wren: [photo court] All dry. See you at seven!`,
  },
  {
    title: 'Walking Netball',
    team: 'Walking Netball',
    unread: { Noor: 2 },
    lines: `
      -5d 10:30 #1: Gentle reminder that running is a foul
      #3: I was falling, quickly
      -75m #1: We have a visitor from the paper on Thursday
      Noor: I’ll walk past slowly, several times`,
  },
  {
    title: 'Mini Terns parents',
    people: ['#11', 'Noor', '#12', '#14', '#15'],
    lines: `
      -3d 15:50 #11: Snacks this week: grapes, cut in half, no nuts
      Noor: Laila asks whether crisps are a fruit
      #12: They grow in the ground, so nearly`,
  },
  {
    title: 'Association news',
    people: ['Wren', 'Noor', 'Maëlle', '#20', '#21', '#22', '#23'],
    broadcast: true,
    unread: { Noor: 1 },
    lines: `
      -6d 09:00 Wren: Registration for the spring league closes on the last of the month.
      -220m Wren: The sports hall is shut on Monday: all training is outdoors.`,
  },
  {
    people: ['Wren', 'Noor'],
    lines: `
      -4d 12:10 Wren: Could you do first aid at the tournament?
      Noor: Of course. Plasters with dinosaurs, as always`,
  },
  {
    people: ['Maëlle', 'Wren'],
    lines: `
      -2d 22:05 Maëlle: Two clubs, one pair of knees. Can I skip Tuesday?
      Wren: Only if you bring cake on Thursday`,
  },
  {
    title: 'Basketball coaches',
    people: ['Wren', '#30', '#31', '#32', 'Noor'],
    lines: `
      -8d 18:45 #30: [document Drills for under 15s.pdf] Six drills that need one ball
      #31: And no whistle? Bliss
      Noor: Borrowing these for the little ones`,
  },
  {
    title: 'Spring tournament',
    people: ['Wren', 'Noor', 'Maëlle', '#33', '#34', '#35', '#36'],
    lines: `
      -7d 11:00 Wren: [poll Where shall we eat? | Fish bar=4 | Picnic by the sea=2]
      #33: The gulls vote for the picnic`,
  },
  {
    people: ['Support', 'Wren'],
    lines: `
      -15d 14:00 Wren: How do I add a second treasurer?
      -15d 14:20 Support: Under Manage, Roles. Pick the member and give them the treasurer’s role.`,
  },
  {
    people: ['#16', 'Noor'],
    lines: `
      -6d 16:25 #16: Laila left her water bottle, it’s in my bag
      Noor: She leaves a trail. Thank you!`,
  },
  {
    title: 'Kit orders',
    people: ['Wren', 'Maëlle', 'Noor', '#37', '#38'],
    mutedBy: ['Noor'],
    lines: `
      -9d 20:00 #37: Sizes by Sunday, please, or you play in a bin bag
      Maëlle: Medium bin bag for me`,
  },
  {
    title: 'Lost and found',
    people: ['#39', 'Noor', 'Wren', '#17', '#18'],
    archivedBy: ['Noor'],
    lines: `
      -30d 17:17 #39: One trainer. Left foot. Purple. Anybody?
      #17: [photo boots] These too`,
  },
];

export const brannocsChats: Script[] = [
  {
    title: 'Year 7 Football',
    team: 'Year 7 Football',
    unread: { Noor: 1 },
    lines: `
      -3d 16:10 Oluwaseun: Coach leaves from the north gate at quarter to four
      Noor: Will they be back by six?
      Oluwaseun: Half past, if nobody forgets their bag this time
      -60m Oluwaseun: [photo pitch] First time we have seen the lines since October`,
  },
  {
    title: 'Year 8 Football',
    team: 'Year 8 Football',
    lines: `
      -2d 08:20 Oluwaseun: No practice today, the pitch is frozen
      #1: Shin pads back in the cupboard, then`,
  },
  {
    title: 'Year 9 Football',
    team: 'Year 9 Football',
    lines: `
      -4d 17:00 #1: Cup draw: we are at home to Oxley
      Oluwaseun: Oranges are on me`,
  },
  {
    title: 'School sport news',
    people: ['Oluwaseun', 'Noor', '#2', '#3', '#4', '#5'],
    broadcast: true,
    lines: `
      -5d 09:30 Oluwaseun: Please opt in for the new season by Friday.
      -1d 09:30 Oluwaseun: Boots with metal studs stay at home.`,
  },
  {
    people: ['Oluwaseun', 'Noor'],
    lines: `
      -2d 12:45 Oluwaseun: Sami has a bump on his knee, nothing serious. Ice is on it
      Noor: Thank you! I’ll have a look tonight`,
  },
  {
    title: 'Touchline tea',
    people: ['#6', 'Noor', '#7', '#8', 'Oluwaseun'],
    lines: `
      -6d 19:12 #6: Who has the big urn?
      Noor: It has me. I’ll bring it`,
  },
  {
    title: 'Lifts to Hollowood',
    people: ['Noor', '#2', '#9', '#10'],
    lines: `
      -7d 20:40 Noor: [poll Who can drive? | I can=2 | Not this time=1]
      #9: Two seats, one of them sticky`,
  },
  {
    title: 'Kit cupboard',
    people: ['Oluwaseun', '#3', '#11'],
    lines: `
      -10d 15:05 #11: Eleven left socks. Eleven!
      Oluwaseun: That is nearly a team`,
  },
  {
    people: ['#2', 'Noor'],
    lines: `
      -8d 18:18 #2: Can Sami come to us after practice?
      Noor: He would love that`,
  },
  {
    people: ['Support', 'Oluwaseun'],
    lines: `
      -20d 11:11 Oluwaseun: Parents ask where they opt in
      -20d 11:25 Support: On their home page, at the very top. We have sent them a reminder.`,
  },
  {
    title: 'Sports day',
    people: ['Oluwaseun', 'Noor', '#4', '#12', '#13'],
    lines: `
      -12d 14:00 Oluwaseun: [document Sports day plan.pdf] Egg-and-spoon is back
      #12: My lawyer will hear of this`,
  },
  {
    title: 'Cup final 2025',
    people: ['Oluwaseun', 'Noor', '#5', '#14'],
    archivedBy: ['Noor', 'Oluwaseun'],
    lines: `
      -200d 17:30 Oluwaseun: [photo trophy] They did it!!
      Noor: I have no voice left`,
  },
];
