// Requests the messages that are newer than the last one. The server answers as soon as there is one.
const RETRY_DELAY_MS = 1000;
const letterList = document.getElementById('letters');
const timeFormat = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' });

document.getElementById('day').addEventListener('click', () => fetch('/outbox/day', { method: 'POST' }));

let lastShownId = 0;
for (;;) {
  try {
    await showNewLetters();
  } catch {
    await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
  }
}

async function showNewLetters() {
  const answer = await fetch(`/outbox/letters?after=${lastShownId}`);
  if (!answer.ok) throw new Error('The server is starting');

  const { letters, hasServerRestarted } = await answer.json();
  if (hasServerRestarted) {
    letterList.replaceChildren();
    lastShownId = 0;
  }
  for (const letter of letters) {
    letterList.prepend(createCard(letter));
    lastShownId = letter.id;
  }
  document.getElementById('nothing').hidden = letterList.childElementCount > 0;
}

function createCard({ to, by, sentAt, subject, text, lotteryPicture, lotteryUrl, sponsors = [] }) {
  const type = by === 'mail' ? 'Email' : 'Text message';
  const receiver = createElement('span', 'clip', `${type} to ${to}`);
  const time = createElement('time', '', timeFormat.format(sentAt));
  const card = createElement('li', 'card', createElement('p', 'to', receiver, time));
  if (subject) {
    card.append(createElement('h2', '', subject));
  }
  card.append(createElement('p', 'text', ...withLinks(text)));
  if (lotteryPicture) {
    card.append(createLotteryInvitation(lotteryPicture, lotteryUrl));
  }
  if (sponsors.length) {
    card.append(createElement('p', 'sponsors', ...sponsors.map(createSponsor)));
  }
  return card;
}

function createSponsor({ name, picture, link }) {
  const logo = picture ? createImage(picture, name) : name;
  const sponsor = createElement(link ? 'a' : 'span', '', logo);
  setWebAddress(sponsor, link);
  return sponsor;
}

function createLotteryInvitation(picture, url) {
  const invitation = createElement('a', 'invitation', createImage(picture, 'The club’s lottery'));
  setWebAddress(invitation, url);
  return invitation;
}

function createImage(src, alt) {
  return Object.assign(new Image(), { src, alt });
}

/** Only web addresses may become links. Other addresses, such as "javascript:…", could run a script. */
function setWebAddress(link, url) {
  if (/^https?:/.test(url)) {
    link.href = url;
  }
}

/** Creates an element. Strings are inserted as text, so that nothing a person typed becomes HTML. */
function createElement(name, className, ...content) {
  const element = document.createElement(name);
  element.className = className;
  element.append(...content);
  return element;
}

/** Divides a text into its links and the text between them. */
function withLinks(text) {
  return text.split(/(https?:\/\/\S+)/).map((part, index) => {
    const isLink = index % 2 === 1;
    if (!isLink) return part;

    const link = createElement('a', '', part);
    link.href = part;
    return link;
  });
}
