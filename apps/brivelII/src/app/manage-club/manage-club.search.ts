/*
 * Describes what the search can find in the area for managing a club, as plain data without any
 * logic except one availability check. Each entry joins phrases that people may type, in English
 * and Spanish, to a destination. That is either a tool, given by its name, or a target under
 * opens, which is a path in the app or a named function. Entries with opens state their own
 * condition, in needs or isAvailable, while entries with a tool state none here. Titles and texts
 * are translation keys, not the words that people see.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * The phrases in words are separated by commas, and a line ends only after a complete phrase. Keep
 * both when adding some, because the template strings also contain the line breaks and the
 * indentation. English and Spanish share one string, so a word such as marketing can occur twice
 * in it. Two entries may have the same destination: manage and ticker both open /app/manage, but
 * with different needs. The satisfies check at the end compares each entry with SearchEntry, so a
 * misspelt property is a type error, and it also gives isAvailable the type of its parameter.
 */
export default [
  {
    name: 'manage',
    title: 'tabs.manage',
    icon: 'construct-outline',
    opens: { appPath: '/app/manage' },
    needs: ['clubAdmin', 'isTreasurer', 'kestroOnly', 'isSectionTreasurer', 'isTeamManager'],
    words: `
      admin tools, administration, run the club, tools,
      administrar, administración, herramientas, gestionar el club
    `,
  },
  {
    name: 'editClubDetails',
    title: 'clubTools.tools.editClubDetails',
    text: 'clubTools.about.editClubDetails',
    icon: 'shield-outline',
    tool: 'editClubDetails',
    words: `
      club settings, currency, who can post, photo consent, junior cut-off date, privacy, sport,
      club information, country,
      ajustes del club, moneda, quién puede publicar, privacidad, deporte, información del club, país
    `,
  },
  {
    name: 'clubName',
    icon: 'shield-outline',
    opens: { funcName: 'support' },
    needs: ['clubAdmin'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      name of the club, club name, change the club’s name, rename the club, new club name,
      nombre del club, cambiar el nombre del club, renombrar el club
    `,
  },
  {
    name: 'editTeams',
    title: 'clubTools.tools.editTeams',
    icon: 'git-branch-outline',
    tool: 'editTeams',
    askInstead: 'administrator',
    words: `
      new team, create a team, add a team, delete a team, rename a team, section, group, committee,
      club structure, rename team, remove team, new section, teams and groups, organise teams,
      women’s team, youth team,
      nuevo equipo, crear un equipo, añadir un equipo, borrar un equipo, cambiar el nombre del equipo,
      sección, grupo, comisión, renombrar equipo, quitar equipo, organizar equipos, equipo femenino,
      we have three teams, split a team, training group, dividir un equipo, grupo de entrenamiento
    `,
  },
  {
    name: 'appDesign',
    title: 'clubTools.tools.appDesign',
    text: 'clubTools.about.appDesign',
    icon: 'brush-outline',
    tool: 'appDesign',
    askInstead: 'administrator',
    words: `
      club colours, logo, badge, crest, branding, theme, cover picture, club colors, change logo,
      our crest, look of the app, design, customise,
      colores del club, escudo, marca, tema, foto de portada, cambiar logo, nuestro escudo, diseño,
      personalizar,
      add our logo, upload the logo, poner el escudo, subir el escudo
    `,
  },
  {
    name: 'clubRoles',
    title: 'clubTools.tools.clubRoles',
    icon: 'ribbon-outline',
    tool: 'clubRoles',
    askInstead: 'administrator',
    words: `
      new treasurer, appoint, officers, committee, take over from the treasurer, permissions, secretary,
      give somebody access to payments, roles, volunteers, welfare officer, president changes,
      new board, change treasurer, hand over finances, treasurer’s access, who may do what,
      access to payments, make somebody webmaster, child protection officer, committee members,
      nuevo tesorero, nombrar, cargos, directiva, permisos, secretario, dar acceso a los pagos,
      delegado de protección, cambio de presidente, nueva junta, cambiar tesorero,
      quién puede hacer qué, miembros de la directiva
    `,
  },
  {
    name: 'missingRights',
    icon: 'key-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // This condition is the reverse of the others: the entry is for people who lack a right, which
    // a list of needed rights can't express. Somebody who can set up the club gets false here.
    // Everybody else gets true, including a treasurer or team manager without that right, and the
    // entry leads them to the page for contacting the administrators.
    isAvailable: ({ rights }) => !rights.canSetUpClub,
    isHelp: true,
    words: `
      why can’t I see this, no permission, not allowed, access denied, I need access, a button is missing,
      I can’t change it, I need more rights, can’t see the finances, menu is missing,
      no tengo permiso, no me deja, no tengo acceso, no me sale el botón, no veo las cuentas,
      necesito permisos, no puedo cambiarlo
    `,
  },
  {
    name: 'sponsors',
    title: 'clubTools.tools.sponsors',
    icon: 'star-outline',
    tool: 'sponsors',
    words: `
      new sponsor, sponsor logo, partners, advertiser, sponsor banner, advertising partner,
      show a sponsor,
      patrocinador nuevo, logo del patrocinador, colaboradores, banner de patrocinador,
      mostrar patrocinador
    `,
  },
  {
    name: 'adverts',
    title: 'clubTools.tools.adverts',
    text: 'clubTools.about.adverts',
    icon: 'pricetag-outline',
    tool: 'adverts',
    words: `
      advertise the summer camp, advertisement, promotion, offer, campaign, promote the summer camp,
      banner in the app, ad, marketing, put up an ad,
      anunciar el campamento, anuncio, promoción, oferta, campaña, publicidad,
      promocionar el campamento, marketing, poner un anuncio
    `,
  },
  {
    name: 'widgets',
    title: 'clubTools.tools.widgets',
    text: 'clubTools.about.widgets',
    icon: 'code-slash-outline',
    tool: 'widgets',
    askInstead: 'administrator',
    words: `
      embed calendar, iframe, fixtures on another website,
      incrustar calendario, partidos en otra web,
      embed on our website, wordpress, api, rss, put the calendar on our website, show results on another site, poner el calendario en nuestra web, insertar en la web
    `,
  },
  {
    name: 'ticker',
    title: 'clubTools.tools.ticker',
    icon: 'notifications-outline',
    opens: { appPath: '/app/manage' },
    needs: ['sectionManager', 'clubAdmin'],
    isHelp: true,
    words: `
      banner, notice for everybody, pitch closed, clubhouse closed, urgent notice, warning at the top,
      urgent info, important notice, clubhouse is closed today,
      aviso para todos, campo cerrado, aviso urgente, cartel arriba, información urgente,
      aviso importante
    `,
  },
] satisfies SearchEntry[];
