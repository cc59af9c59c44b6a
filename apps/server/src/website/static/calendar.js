// Draws the months of a calendar and the list of events beside them. Without this script, the page shows only a list of
// upcoming events.
const table = document.querySelector('.calendar-table');
const [head, grid, list] = ['.monthHead', '.ct-cols', '.list-default'].map((name) =>
  document.querySelector(name),
);
const site = table.dataset.site;
const inWords = (english, spanish) => (document.documentElement.lang === 'es' ? spanish : english);
const locale = inWords('en-GB', 'es');
const places = { Home: inWords('Home', 'En casa'), Away: inWords('Away', 'Fuera') };
const isWide = matchMedia('(min-width: 62.5em)');
const now = new Date();
const today = dateKey(now);
/** @type {import('@app/website/render/site-calendar.service').CalendarEntry[]} */
let entries = [];
/** The month, day and filter that the visitor had chosen before they opened an event. Going back restores them. */
const savedState = history.state?.calendar;
let month = savedState ? new Date(savedState.month) : new Date(now.getFullYear(), now.getMonth());
let chosenDay = savedState?.chosenDay ?? '';
/** The kinds of events that only one team has, such as training. Their entries don’t need the name of the team. */
let kindsWithOneTeam = new Set();
/** The kinds of events and the names of teams that the visitor has hidden. */
const hidden = new Set(savedState?.hidden);

function dateKey(date) {
  const part = (number) => String(number).padStart(2, '0');
  return `${date.getFullYear()}-${part(date.getMonth() + 1)}-${part(date.getDate())}`;
}

/** Creates an element. Strings are inserted as text, never as HTML. */
function createElement(tag, fields = {}, ...children) {
  const { className, ...attributes } = fields;
  const element = document.createElement(tag);
  if (className) element.className = className;
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(name, value);
  }
  element.append(...children.filter((child) => child !== undefined));
  return element;
}

/** The first and last month of the loaded events. Visitors can’t open other months, which would wrongly look empty. */
const [firstMonth = '', lastMonth = '9999'] = table.dataset.months?.split(' ') ?? [];
const monthAfter = (step) => new Date(month.getFullYear(), month.getMonth() + step);
function isLoadedMonth(date) {
  const yearAndMonth = dateKey(date).slice(0, 7);
  return yearAndMonth >= firstMonth && yearAndMonth <= lastMonth;
}

const eventUrl = ({ page }) => page && `${site}/${page}`;
const visibleEvents = () => entries.filter(({ kind, team }) => !hidden.has(kind) && !hidden.has(team));

function drawMonth() {
  // The Spanish format (“enero de 2027”) is too wide for a phone, so the month and year are joined here.
  const name = month.toLocaleDateString(locale, { month: 'long' });
  head.textContent = `${name} ${month.getFullYear()}`.toUpperCase();
  const eventsByDay = groupByDay(visibleEvents());
  // The first week begins on a Monday, which may be in the month before.
  const daysSinceMonday = (month.getDay() + 6) % 7;
  const day = new Date(month);
  day.setDate(1 - daysSinceMonday);
  const cells = [];
  while (day < monthAfter(1) || cells.length % 7 !== 0) {
    const isOtherMonth = day.getMonth() !== month.getMonth();
    cells.push(createDayCell(day, isOtherMonth, eventsByDay.get(dateKey(day)) ?? []));
    day.setDate(day.getDate() + 1);
  }
  grid.replaceChildren(...cells);
  for (const [arrow, step] of Object.entries({ prev: -1, next: 1 })) {
    document
      .querySelector(`.calendar .${arrow}`)
      ?.setAttribute('aria-disabled', !isLoadedMonth(monthAfter(step)));
  }
  drawList();
  const calendar = { month: Number(month), chosenDay, hidden: [...hidden] };
  history.replaceState({ ...history.state, calendar }, '');
}

function groupByDay(events) {
  const eventsByDay = new Map();
  for (const event of events) {
    eventsByDay.set(event.day, [...(eventsByDay.get(event.day) ?? []), event]);
  }
  return eventsByDay;
}

function createDayCell(day, isOtherMonth, events) {
  const date = dateKey(day);
  const links = events.map((event) => {
    const className = event.kind === 'fixture' ? event.at.toLowerCase() || 'home' : event.kind;
    // If several teams have events of this kind, show the team’s name. Otherwise, show the title of the event.
    const text = `${event.time} ${kindsWithOneTeam.has(event.kind) ? event.title : event.team}`.trim();
    const cancelledPrefix = event.isCancelled ? `${inWords('Cancelled', 'Cancelado')}: ` : '';
    return createElement(
      'a',
      { className, href: eventUrl(event), title: `${cancelledPrefix}${event.team}: ${event.title}` },
      createElement('span', {}, event.isCancelled ? createElement('s', {}, text) : text),
    );
  });
  const classNames = [
    'cell',
    isOtherMonth && 'other',
    date === today && 'now',
    date === chosenDay && 'chosen',
  ];
  const cell = createElement(
    'div',
    { className: classNames.filter(Boolean).join(' ') },
    createElement(
      'div',
      { className: 'item' },
      createElement('div', { className: 'cap' }, String(day.getDate())),
      ...links,
    ),
  );
  if (events.length) cell.dataset.day = date;
  return cell;
}

/** How many upcoming events the list shows. This makes it about as tall as the month beside it. */
const UPCOMING_COUNT = 12;

/**
 * Lists the events of the day or month that the visitor has chosen. In the current month, it lists the next events,
 * which may be in later months.
 */
function drawList() {
  const isInMonth = (day) => day.slice(0, 7) === dateKey(month).slice(0, 7);
  const upcoming = visibleEvents().filter(({ day }) => day >= today);
  // If the list ends within a day, it still shows all events of that day. Otherwise, some teams would seem to have no
  // match.
  const lastDay = upcoming[UPCOMING_COUNT - 1]?.day ?? '9999';
  const nextEvents = upcoming.filter(({ day }) => day <= lastDay);
  const chosenEvents = visibleEvents().filter(({ day }) => (chosenDay ? day === chosenDay : isInMonth(day)));
  const showsNextEvents = isInMonth(today) && !chosenDay;
  list.replaceChildren(...(showsNextEvents ? nextEvents : chosenEvents).map(createListEntry));
}

function createListEntry(event) {
  const date = new Date(`${event.day}T12:00`);
  const formatDate = (options) => date.toLocaleDateString(locale, options);
  const isMatch = event.kind === 'fixture';
  const weekday = formatDate({ weekday: 'short' });
  const weekdayAndTime = event.time
    ? `${weekday} ${event.time}`
    : `${weekday}, ${inWords('time to be confirmed', 'hora por confirmar')}`;
  const opponentOrTitle =
    isMatch && !event.isOpen
      ? [createElement('span', { className: 'number' }, inWords('v', 'contra')), ` ${event.title}`]
      : [event.title];
  return createElement(
    'li',
    { className: isMatch ? '' : event.kind },
    createElement(
      'a',
      { href: eventUrl(event) },
      createElement(
        'div',
        { className: 'date' },
        createElement(
          'b',
          {},
          `${formatDate({ month: 'short' })} `,
          createElement('strong', {}, event.day.slice(-2)),
        ),
        createElement('i', {}, ' | '),
        createElement(
          'time',
          { datetime: event.day },
          event.score ? `${weekday} · ${event.score}` : weekdayAndTime,
        ),
      ),
      createElement('div', { className: 'dot bg-green' }),
      event.at
        ? createElement(
            'div',
            { className: 'badge bg-brand' },
            createElement('span', { className: event.at.toLowerCase() }, places[event.at]),
          )
        : undefined,
      createElement('p', {}, createElement('b', {}, event.team)),
      createElement('p', {}, ...opponentOrTitle),
      event.isCancelled
        ? createElement(
            'div',
            { className: 'cancelledWrap' },
            createElement('div', { className: 'ribbonCancelled' }),
          )
        : undefined,
    ),
  );
}

/** Creates the filter, with a checkbox for each kind of event and each team. */
function createFilterMenu() {
  const kinds = {
    fixture: inWords('Matches', 'Partidos'),
    training: inWords('Training', 'Entrenamientos'),
    social: inWords('Socials', 'Actividades'),
  };
  const kindChoices = Object.entries(kinds).filter(([kind]) => entries.some((event) => event.kind === kind));
  const teamChoices = [...new Set(entries.map(({ team }) => team))].sort().map((team) => [team, team]);
  // If there is only one kind of event, or only one team, there is nothing to choose.
  const choices = [kindChoices, teamChoices].filter(({ length }) => length > 1).flat();
  const boxes = choices.map(([value, text]) => {
    const box = createElement('input', { type: 'checkbox' });
    box.checked = !hidden.has(value);
    box.addEventListener('change', () => {
      if (box.checked) hidden.delete(value);
      else hidden.add(value);
      drawMonth();
    });
    return createElement('label', {}, box, text);
  });
  return boxes.length ? createElement('div', { className: 'filter-menu', hidden: '' }, ...boxes) : undefined;
}

/** Calls `action` when the visitor taps a button, or presses Enter or the space bar on it. */
function onTap(selector, action) {
  const button = document.querySelector(selector);
  button?.addEventListener('click', action);
  button?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    action();
  });
}

/** Shows an earlier or later month. A step of 0 returns to the current month. */
function changeMonth(step) {
  if (step && !isLoadedMonth(monthAfter(step))) return;
  month = step ? monthAfter(step) : new Date(now.getFullYear(), now.getMonth());
  chosenDay = '';
  drawMonth();
}

// On a phone the month shows events only as dots. A tap on a day lists its events.
grid.addEventListener('click', (event) => {
  const cell = event.target.closest('[data-day]');
  if (!cell || isWide.matches) return;
  event.preventDefault();
  chosenDay = cell.dataset.day === chosenDay ? '' : cell.dataset.day;
  drawMonth();
  // On a phone the list is below the month and may be out of sight.
  if (chosenDay) list.scrollIntoView({ block: 'nearest' });
});

/** A preview contains its events. A published page loads them from a file. */
const loadingEntries = table.dataset.events
  ? Promise.resolve(JSON.parse(table.dataset.events))
  : fetch(`${site}${table.getAttribute('calData')}.json`).then((answer) =>
      answer.ok ? answer.json() : Promise.reject(new Error(answer.statusText)),
    );

loadingEntries
  .then((loadedEntries) => {
    entries = loadedEntries;
    const teamsOf = (kind) => new Set(entries.flatMap((event) => (event.kind === kind ? event.team : [])));
    kindsWithOneTeam = new Set(entries.flatMap(({ kind }) => (teamsOf(kind).size === 1 ? kind : [])));
    drawMonth();
    onTap('.calendar .prev', () => changeMonth(-1));
    onTap('.calendar .next', () => changeMonth(1));
    onTap('.calendar .today', () => changeMonth(0));
    const menu = createFilterMenu();
    if (menu) {
      document.querySelector('.calendar .head').after(menu);
      onTap('.calendar .filter', () => (menu.hidden = !menu.hidden));
    } else document.querySelector('.calendar .filter')?.remove();
  })
  // If the events can’t be loaded, the month is removed and the page keeps its list.
  .catch(() => document.querySelector('.ca-right').remove());
