import type { PageLink } from '@app/home/data/goto-page.service';
import { canUseTool, clubTools, type ToolName } from '@app/manage-club/data/club-tools';
import { administrationRights, type Rights } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';

/** A page or action that people can find. */
export interface PageRecord extends PageLink {
  /** The translation key of the title. If it is empty, the title is in `otherHeading`. */
  headingTranslateString: string;
  otherHeading?: string;
  /** Other words by which people may search for the page. */
  altNames: string;
  managerOnly?: boolean;
  /** Returns whether a person with these rights can open the page. */
  isAllowed?: (rights: Rights) => boolean;
  /** The name of an Ionicon. */
  icon: string;
  /** The team or group whose page this is. The result shows the team's own icon, with `icon` as a small addition. */
  contactLabel?: ContactLabel;
}

export interface HelpRecord extends PageLink {
  id: string | number;
  heading: string;
  des: string;
  /** True if the results don't show the description. People can still find the page by its words. */
  hideDes?: boolean;
  /** SVG code, or the name of an Ionicon. */
  icon: string;
}

const createPage = (
  headingTranslateString: string,
  appPath: string,
  icon: string,
  altNames: string,
  more: Partial<PageRecord> = {},
): PageRecord => ({ headingTranslateString, appPath, icon, altNames, ...more });

/** The app's pages that people can search for, without the administrators' tools and the pages of teams. */
export const appPages: readonly PageRecord[] = [
  createPage('tabs.home', '/app/dashboard', 'home-outline', 'dashboard start news inicio noticias'),
  createPage(
    'tabs.notifications',
    '/app/notifications',
    'notifications-outline',
    'alerts bell avisos notificaciones',
  ),
  createPage(
    'tabs.club',
    '/app/club',
    'shield-outline',
    'news results fixtures teams noticias resultados equipos',
  ),
  createPage('tabs.chats', '/app/chats', 'chatbubbles-outline', 'messages talk write mensajes escribir'),
  createPage(
    'tabs.calendar',
    '/app/events',
    'calendar-outline',
    'events fixtures training matches availability partidos entrenamientos eventos disponibilidad',
  ),
  createPage(
    'tabs.contacts',
    '/app/contacts',
    'people-outline',
    'address book members people miembros agenda',
    {
      managerOnly: true,
    },
  ),
  createPage('search.documents', '', 'folder-outline', 'files folders drills archivos carpetas ejercicios', {
    funcName: 'clubDocuments',
  }),
  createPage(
    'search.waitingRoom',
    '',
    'hourglass-outline',
    'join requests new members solicitudes nuevos miembros',
    {
      funcName: 'waitingRoom',
      isAllowed: (rights) => rights.canManageMembers,
    },
  ),
  createPage(
    'tabs.funds',
    '/app/fundraising',
    'gift-outline',
    'fundraising lottery rewards gift aid donate tickets recaudar lotería donar',
  ),
  createPage(
    'rewards.title',
    '/app/rewards',
    'gift-outline',
    'shopping discounts kindred extension compras descuentos',
  ),
  createPage(
    'tabs.manage',
    '/app/manage',
    'construct-outline',
    'admin tools administration administrar herramientas',
    {
      isAllowed: (rights) => administrationRights.some((right) => rights[right]),
    },
  ),
  createPage(
    'adminMenu.products',
    '/app/manage/products',
    'pricetags-outline',
    'memberships fees tickets shop deferred precios cuotas entradas aplazado',
    { isAllowed: (rights) => canUseTool('products', rights) },
  ),
  createPage(
    'search.payments',
    '/app/payments',
    'card-outline',
    'pay owe invoice fees card membership subs kit shop pagar deber factura cuotas carné socio ropa tienda',
  ),
  createPage(
    'search.teamPayments',
    '/app/teamPayments',
    'card-outline',
    'money fees owed match dinero cuotas partido',
    {
      managerOnly: true,
    },
  ),
  createPage(
    'search.settings',
    '/app/settings',
    'settings-outline',
    'preferences notifications email leave close account preferencias avisos correo dejar cerrar cuenta',
  ),
  createPage(
    'search.desktopLogin',
    '/app/desktopLogin',
    'desktop-outline',
    'computer browser qr code sign in navegador código',
  ),
  createPage('search.changeClub', '', 'swap-horizontal-outline', 'switch other clubs otro', {
    funcName: 'switchClub',
  }),
  createPage(
    'search.myProfile',
    '',
    'person-outline',
    'me photo address details birthday family children yo foto dirección datos cumpleaños familia hijos',
    {
      funcName: 'myProfile',
    },
  ),
  createPage('achievements.title', '', 'trophy-outline', 'badges done insignias', {
    funcName: 'achievements',
    managerOnly: true,
  }),
];

/** Words with which administrators can find their tools. Tools that are already in `appPages` are left out. */
const toolSearchWords: Partial<Record<ToolName, string>> = {
  editClubDetails: 'address sport privacy settings dirección deporte privacidad ajustes',
  editTeams: 'new team section group equipo sección grupo',
  appDesign: 'branding colors theme badge picture marca tema escudo foto',
  membersCenter: 'people list export import invite personas lista exportar importar invitar',
  selectionManager: 'squad lineup players alineación jugadores',
  clubRoles: 'administrators committee rights treasurer administradores directiva permisos tesorero',
  regForms: 'join questions medical inscripción preguntas médicos',
  notifications: 'message announce push everybody mensaje aviso todos',
  paymentCenter: 'invoices chase debts report facturas deudas informe',
  accounts: 'bank card direct debit payouts banco tarjeta domiciliación',
  xero: 'bookkeeping account codes contabilidad',
  emailReports: 'delivered opened bounced correo entregado',
  vimbly: 'graphic poster video results gráfico cartel vídeo resultados',
  sponsors: 'logos partners patrocinadores',
  adverts: 'discount promotion descuento promoción',
  widgets: 'embed calendar iframe incrustar calendario',
  fixtures: 'upload matches excel league subir partidos liga',
  kestro: 'qr code attendance visitors código asistencia visitantes',
};

/**
 * Returns the administrators' tools as search results. Their descriptions are searched, too. Tools without a page of
 * their own are left out.
 */
export function toolPages(isWideScreen: boolean, describeTool: (name: ToolName) => string): PageRecord[] {
  const pages: PageRecord[] = [];
  for (const tool of clubTools) {
    const searchWords = toolSearchWords[tool.name];
    const hasPage = !!tool.link && (isWideScreen || !tool.isWideOnly);
    if (!searchWords || !hasPage) continue;

    pages.push({
      headingTranslateString: `clubTools.tools.${tool.name}`,
      altNames: `${describeTool(tool.name)} ${searchWords}`,
      icon: tool.icon,
      isAllowed: tool.isAvailable,
      ...tool.link,
    });
  }
  return pages;
}

/** The most common actions of managers, which are suggested before people type anything. */
export const managerShortcuts: readonly PageRecord[] = [
  createPage('Contacts', '/app/contacts', 'people-outline', 'Address Book'),
  createPage('adminMenu.addMembers', '', 'person-add-outline', '', {
    otherHeading: 'invite contacts',
    funcName: 'addContact',
    isAllowed: ({ canManageMembers }) => canManageMembers,
  }),
  createPage('adminMenu.startChat', '', 'chatbox-ellipses-outline', '', { funcName: 'startChat' }),
  createPage('adminMenu.addEvents', '', 'calendar-number-outline', '', { funcName: 'addEvent' }),
];

/** Returns the pages of a team or group: one with its members, and its calendar. */
export function teamPages(
  contactLabel: ContactLabel,
  infoText: string,
  calendarTitle: (name: string) => string,
): PageRecord[] {
  const { contactLabelId, name, initials = '', displayTeam } = contactLabel;
  const commonFields = { headingTranslateString: '', contactLabel };
  const pages: PageRecord[] = [
    {
      ...commonFields,
      otherHeading: `${name} ${infoText}`,
      altNames: `${name} team info ${name} page ${initials}`,
      icon: 'shirt',
      funcName: 'openTeam',
      funcData: contactLabelId,
    },
  ];
  if (displayTeam) {
    pages.push({
      ...commonFields,
      otherHeading: calendarTitle(name),
      altNames: `${name} calendar team ${name} fixtures events ${initials}`,
      icon: 'calendar',
      appPath: `/app/events/section/${contactLabelId}`,
    });
  }
  return pages;
}

export function pageKey({ funcName, funcData = '', appPath = '' }: PageRecord): string {
  const target = funcName ? `${funcName}${String(funcData)}` : appPath;
  return `page_${target}`;
}
