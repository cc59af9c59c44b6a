/*
 * Tests the search with real wordings: it types hundreds of English and Spanish phrases as seven
 * kinds of people and checks which entry comes up near the top. The `phrases` table is parsed by
 * `readPhrases`, which looks up the expected entries by name in `searchEntries`. `openSearch`
 * builds a fresh `OmniSearchService` around small fake services, with the real `rightsOf` and the
 * real translations, waits until the index answers, and hands back a function from text to ordered
 * results. The broad test tolerates a few misses, while the smaller tests after it pin down exact
 * places, rights, team links and the unsure flag. The last test needs no search at all: it
 * compares the entries with their translated texts.
 */
import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { SearchEntry } from '@app/area-search';
import { AREA_SLOTS } from '@app/area-slots';
import { ChatService } from '@app/chats/data/chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelUtilsService } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { type Language, languages, LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { type Person, rightsOf } from '@common/rights';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import { firstValueFrom, NEVER, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import findEnglish from '../i18n/find/en.json';
import findSpanish from '../i18n/find/es.json';
import { searchEntries } from './entries';
import { OmniSearchService, type SearchResult } from './omni-search.service';
import type { PageRecord } from './search-pages';

/**
 * Both translations load in parallel at the top level of the module, so the tests are registered
 * only after they have arrived. Each default export is a list of areas, as `translate` and the
 * last test go through it with `map` and `flatMap`.
 */
const [{ default: en }, { default: es }] = await Promise.all([
  import('@app/i18n/en'),
  import('@app/i18n/es'),
]);

/**
 * What different people may type, behind the name of the entry in `<area>.search.ts` to which it should lead. Some phrases
 * have mistakes, as people make them.
 */
const phrases = {
  administrator: `
    refusedPhotos: photo consent; mother refuses photos; una madre no quiere fotos
    clubEmail: club email address; change the club’s email; correo del club
    formerMembers: ex members; life member; antiguos socios; socio honorario
    sellTickets: special tickets; complimentary ticket; entrada vip
    emailSignature: email signature; firma para los correos
    endDates: renew the lease; renovar el alquiler
    waitingRoom: close registration; no admitir más socios
    documents: change who can see a folder; cambiar quién ve una carpeta
    emailReports: see emails i sent; ver los correos enviados
    memberPapers: certificate of membership; transfer a member to another club; certificado para el colegio
    clubLists: wifi password; who borrowed the tent; cambiar la cerradura
    endDates: who has no police check yet; medical certificate expires; licencia de entrenador caducada
    endDates: sponsor contract ends; parking permit; certificado de delitos sexuales
    clubLists: who has the key to the hall; assign a locker; change the door code; llave del pabellón
    clubLists: lend equipment; who booked the hall; book the club van; reservar la pista; material prestado
    generalMeeting: hold an election; secret ballot; submit a motion; quorum; orden del día; candidato
    sentEmail: take back an email; schedule an email; programar un correo
    copyEvent: copy last year’s events; duplicate training; copiar un evento
    editVenues: delete a venue; borrar un pabellón
    ticker: put up a notice; tablón de anuncios
    widgets: webhook; clave api
    inviteAgain: invite not arrived; resend invite; no le llega la invitación
    filterMembers: list of all kids under 12; how many members do we have; niño sin equipo
    downloadMembers: address labels; birthdays this month; lista para el seguro
    firstSteps: what do I do first; cómo empiezo
    deleteClub: delete the whole club; borrar el club
    appPrice: is it free; cuánto cuesta la app
    undoChange: who deleted the match; borrado sin querer
    widgets: wordpress; put the calendar on our website
    support: contact support; the app doesn’t work
    cancelEvent: gym is closed on friday; no training over easter; mañana no hay clase
    regForms: add a field to the form; welcome email; correo de bienvenida
    makeCoach: remove coach rights; cambio de entrenador
    editPost: schedule a post; edit my post
    findHelpers: hand out tasks; faltan voluntarios
    clubName: club name; change club name; rename the club; nombre del club
    firstAiders: first aid certificate runs out; first aider; primeros auxilios
    memberNumbers: player registration number; enter licence numbers; números de licencia
    shirtNumbers: shirt numbers; dorsales
    downloadMembers: birthday list; lista de cumpleaños
    familyLinks: remove a guardian; quitar un tutor
    linkFamily: link a child to the mother; siblings share an email; vincular a un niño con su madre
    linkFamily: hermanos con el mismo correo
    season: rollover
    makeCoach: give someone admin for juniors
    deleteMember: kick someone out
    appDesign: change club colours; upload our crest; cambiar el escudo del club; logo of the club
    appDesign: change the logo; app colors; cambiar colores
    makeCoach: make someone coach of the under 12s; let the trainer look after his own team
    makeCoach: poner entrenador a un equipo; give the head of juniors access to all junior teams
    makeCoach: section leader; give junior coordinator access; responsable de juveniles
    makeCoach: make Harriet head of juniors; responsible for juniors; quiero que lleve los juveniles
    importMembers: import players from excel; upload list of members; importar socios desde excel
    importMembers: bring in members from a speadsheet
    joinLink: link to join the club; qr code for the poster; enlace para apuntarse al club; poster link
    joinLink: invite with link; enlace para un cartel
    waitingRoom: accept new members; who wants to join; aceptar solicitudes; let in new people; approve people
    waitingRoom: pending requests; new applications; aprobar solicitud; approve new members; people waiting
    waitingRoom: quién está esperando
    regForms: ask new members about allergies; change the registration form; preguntar por alergias
    regForms: medical questons; edit registration; new question for members; modificar el formulario de alta
    addEvent: plan training every tuesday; recurring training; crear entrenamiento semanal; add a match
    accounts or takePayments: connect our bank account; conectar la cuenta del banco; stripe; set up bank
    accounts or takePayments: add iban of the club; cuenta bancaria del club; accept card payments; link bank
    products: sell a membership; cheaper membership for children; precio de la cuota infantil
    products: change membership price
    contacts or membersCenter: who has joined; list of all members; lista de socios
    createWebsite or websiteEditor: create a website; make a homepage for the club; crear la página web
    createWebsite or websiteEditor: our webpage; build a site; página web del club
    makeAdmin: make somebody administrator; hand over the club; new admin; dar permisos de administrador
    makeAdmin: make someone an admim; I’m stepping down as admin; pass the club on to someone else
    makeAdmin: quiero dejar de ser administradora
    cancelEvent: cancel training; training is off because of fog; cancelar entrenamiento
    cancelEvent: call off tonight’s session; cancell match; no practice today
    cancelEvent: tell parents training doesn’t happen; entrenamiento anulado por lluvia
    cancelEvent: training tonight is cancelled tell everyone; no hay entreno hoy por la niebla
    editMember: change a member’s phone number; member moved house; cambiar la dirección de un socio
    editMember: update address of member; wrong phone number for a member; cambiar móvil de un jugador
    editMember: member changed their mobile; corregir la dirección de una socia
    paymentCentre or unpaidMemberships or whoOwes: who hasn’t paid; adults without membership
    paymentCentre or unpaidMemberships or whoOwes: unpaid memberships; quién no ha pagado la cuota
    paymentCentre or unpaidMemberships or whoOwes: adults who didn’t pay; who forgot to pay
    paymentCentre or unpaidMemberships or whoOwes: socios que no han pagado
    paymentCentre or unpaidMemberships or whoOwes: everyone over 18 who hasn’t paid membership
    deleteMember: delete member; remove somebody from the club; dar de baja a un socio; kick out a player
    deleteMember: delet a member; ban a member; someone left; expulsar a un jugador; throw someone out
    deleteMember: how do I delete a person; member quit after argument
    memberData: which data do we have about a child; delete data gdpr; qué datos tenemos de un niño
    duplicateMember: same person twice; merge two members; socio duplicado; duplicate contact
    duplicateMember: two profiles for one person; combine accounts; perfil repetido; person exists two times
    duplicateMember: how to merge contacts
    downloadMembers: export members to excel; descargar lista de socios; list for committee; print members
    downloadMembers: excel with ages; listado de jugadores por equipo; list with members and ages as excel
    downloadMembers: send member list to committee; sacar un listado en excel
    season: start new season; archive season; nueva temporada; close last year’s season; prepare next season
    season: new year; begin season 2027; preparar la próxima temporada; set up next season; finish old season
    season: roll over to new season; pasar de temporada
    editVenues: add a second pitch; new venue; añadir un campo; address of our ground; add location
    editVenues: second sports ground; nuevo pabellón; second venue; register new address for matches
    editVenues: poner otra dirección del campo
    messageMany or notificationsTool: email all members; message the whole club
    messageMany or notificationsTool: enviar correo a todos los socios; invite everybody to the annual meeting
    messageMany or notificationsTool: send a newsletter
    documents: folder only for coaches; upload a document; subir un documento; where are the club rules
    documents: private folder; files for trainers; carpeta privada; policies; documents only coaches can see
    documents: share files with coaches; documentos para entrenadores
    medicalList or regForms: allergies; which kids have allergies; alergias de los niños
    adverts: advertise the summer camp; put up an advertisement; anunciar el campamento; ad for summer camp
    adverts: display advert in the app; poner publicidad
    clubRoles: make somebody treasurer; new treasurer; nombrar tesorero; appoint a secretary
    editTeams: create a new team; add a team; nuevo equipo; new section; delete a team; rename team
    editTeams: añadir equipo
    refund: refund; give money back; devolver dinero; member paid twice; refnd
    giftAid: gift aid; claim tax on donations; tax relief
    instalments: instalments; let members pay monthly; pagar a plazos; pay in ten parts
    products or sellTickets: sell tickets for the winter ball; vender entradas para la cena
    products or sellTickets: tickets for a dinner with two prices
    emailReports or readReceipts: who has read my email; quién ha leído el correo
    checkIn: who was at the club on the 12th; print a sign for the entrance; list of visitors
    checkIn: quién estuvo en el club; visitor log; register visitors; control de acceso
    checkInTablet: tablet at the door; visitors check in on our tablet; tableta en la entrada
    checkInByHand: visitor has no phone; check somebody in by name
    checkInLeft: who is still in the building; check out a visitor; fire drill; quién sigue dentro
    olderMessages: new member can’t see old messages
    regForms: welcome message for new members; dar la bienvenida a los nuevos
    findHelpers: people put themselves down for a job
    eventDeadline: remind helpers the day before; remind everybody who is coming
    sponsors or websiteSponsors: add a sponsor; sponsor logo; añadir patrocinador
    phoneCalendar: sync with google calendar; calendar on my iphone
    changeTeam or moveTeams: move a player to another team; move five kids up; cambiar un niño de equipo
    addEvent or messageMany or notificationsTool: invite to agm; circular to members; send email to everyone
    addEvent or messageMany or notificationsTool: convocar asamblea general; tell all members about the AGM
    addEvent or messageMany or notificationsTool: message with agenda attached; avisar de la asamblea a todos
    chaseForms or regForms: edit the questions; registration questions; cambiar preguntas del formulario
    adverts or newPost: promote summer camp; publicidad campamento de verano
    addMember or joinLink: invite people; how can new players join; invitar jugadores; join link
    myPayments or products: set the price; create membership; crear cuota anual
    clubRoles or makeAdmin: give admin rights; transfer ownership; replace me; president changes
    clubRoles or makeAdmin: nuevo presidente
  `,
  treasurer: `
    bankStatement: upload bank statement; extracto bancario
    otherMembership: wrong membership; student paid the adult price; cuota equivocada
    memberReceipt: member wants a receipt; recibo para un socio
    donationsReceived: record a donation; thank a donor; quién ha donado
    clubExpenses: hand in a receipt; pay a supplier; mileage allowance; proveedor
    cancelFine: write off a debt; exempt somebody from the fee
    workingHours: payslip
    clubMoney: budget; cash box; get a grant; subvención
    workingHours: coach hours; do volunteers get paid; horas del entrenador
    paymentReports: close the books; payout missing; sacar las cuentas del año
    recordCash: he says he already paid; ya ha pagado
    whoOwes: who didnt pay yet; lista de impagados
    reducePrice: wrong amount on invoice; factura mal hecha
    sponsorMoney: invoice for a sponsor; receipt for sponsor; factura para un patrocinador
    sponsorMoney: company name on invoice; employer pays half; factura a nombre de la empresa
    clubExpenses: expenses; pay back a coach who paid the referee; gastos del árbitro
    chargePlayers: whip round; collect a fiver off the ladies
    paymentReports: income this month; how much money came in; ingresos del mes; list for the accountant
    paymentReports: vat report; which payout belongs to which payments; find a payment from last season
    paymentReports: monthly report; total revenue; export for bookkeeping; bank transfers from stripe
    paymentReports: informe trimestral; IVA; overview income; payments last quarter with VAT
    paymentReports: match payout with bank statement; resumen de ingresos; pagos del último trimestre
    chargePlayers: ask the team for 5 pounds; collect money for new balls; charge a member
    chargePlayers: pedir dinero al equipo; send somebody a bill; request money; ask for contribution
    chargePlayers: new invoice; cobrar a los jugadores; get £5 from every player; money for balls
    chargePlayers: pedir 5 euros para balones
    wrongTeamAmount: asked the team for the wrong amount; charged everybody too much
    wrongTeamAmount: wrong price for the whole team; pedí de más a todo el equipo
    reducePrice: give a family more time to pay; half price for a family; dar más tiempo para pagar
    reducePrice: reduce an invoice; family can’t afford it; let them pay later; poor family
    reducePrice: make it cheaper for someone; rebajar la cuota a una familia; extend due date
    reducePrice: family needs more time; reduce fee for family; half price; dar un descuento a una familia
    recordCash: somebody paid cash; mark as paid; pagó en efectivo; record a bank transfer; cash
    recordCash: money in hand; paid at the bar; ha pagado en metálico; I got cash from a player; enter cash
    recordCash: registrar pago en efectivo; payed cash
    refund: refund; money back; someone paid twice; devolver un pago; reimburse a player; devolucion
    refund: return money; chargeback; charged two times; reembolso; payed twice; give back money
    refund: somebody paid double; devolver lo pagado; refund a payment
    failedPayments: monthly payment failed; direct debit failed; pago rechazado; card was declined
    failedPayments: payment didn’t work; failed autopay; why did the payment fail; pago ha fallado
    failedPayments: payment of a member failed; monthly debit bounced; por qué ha fallado el pago
    fineMember: fine a player; red card fine; poner una multa; penalty for coming late; give a fine
    fineMember: sanction a player; sancionar; fine for red card; multar por una roja; punish player with fine
    cancelFine: cancel a fine; take back a fine; quitar una multa; delete an invoice; wrong charge; undo fine
    cancelFine: appeal won; remove invoice; anular multa; withdraw fine; delete fine; retirar multa
    orders: who has ordered a jacket; jacket sizes; pedidos de chaquetas; who has picked up their hoodie
    orders: jackets; clothing order list; who got their shirt; pedidos de ropa
    paymentCentre or unpaidMemberships or whoOwes: who still owes money; remind people to pay
    paymentCentre or unpaidMemberships or whoOwes: send payment reminder; quién debe dinero; chase late payers
    paymentCentre or unpaidMemberships or whoOwes: unpaid subs; debts; late payments; send reminders
    paymentCentre or unpaidMemberships or whoOwes: payment reminder; recordatorio de pago; overdue invoices
    paymentCentre or unpaidMemberships or whoOwes: remind late payers; who is late with payment
    paymentCentre or unpaidMemberships or whoOwes: recordar a los que deben
    instalments or products: prices; precios; split yearly fee into 10 payments; monthly instalments
    instalments or products: cuota en diez plazos
    donate or fundraising or giftAid: gift aid; donations
    products or sellTickets: event tickets; party tickets; vender entradas; winter ball tickets; sell tickets
    products or sellTickets: entradas para el baile
    orders or products: order jackets for the club; who picked up jacket; pedir chaquetas del club
    giftAid: claim gift aid; tax relief donations; donation tax
  `,
  coach: `
    tournament: tournament; indoor tournament; tournament results; several matches on one day; varios partidos el mismo día
    playerNotes: notes about a player; player ratings; valorar a un jugador
    trainingGroups: split team into groups; dividir el equipo en grupos
    playersPhotos: who may be photographed; quién no puede salir en fotos
    childChats: message a child directly; escribir a un menor
    suspension: walkover; incomparecencia
    suspendedPlayer: banned for two matches; suspended player; red card ban; jugador sancionado
    cancelEvent: no training in half-term; cancel training for two weeks
    leaveTeam: stop being coach; dejar de ser entrenador
    birthdays: birthday; whose birthday is it this week; quién cumple años hoy
    playerMedical: allergies of my team; emergency contacts list; alergias equipo
    chargePlayers: collect money for trip
    eventDeadline: waiting list; training full
    playerStats: stats of a player; estadísticas de un jugador
    pickTeam: print team sheet; imprimir la convocatoria
    documents: DBS check; certificado de delitos
    findHelpers: find helpers for the barbecue; shifts for the bar; buscar voluntarios para la fiesta; turnos de la barra
    findHelpers: who brings the oranges; who washes the shirts; quién lava las camisetas
    attendanceReport: who keeps missing sessions
    makeCoach: sustituto entrenador
    pickTeam: short a player
    pickTeam: same team as last week; el mismo equipo que la semana pasada
    chooseCaptain: captain; make Ella captain; nueva capitana
    shareTrainingPlan: notes only coaches can see; exercises for training
    calendar or whoComes: who is coming tonight; who hasn’t answered; who can play on saturday; availability
    calendar or whoComes: list for tonight; how many players do i have; cuántos vienen hoy
    pickTeam: pick the team; choose the lineup; hacer la convocatoria; select 14 players
    pickTeam: tell players they are not playing; team selection; announce team; notify selected players
    pickTeam: seleccionar equipo; choose players for saturday; make squad; inform players about selection
    pickTeam: elegir a 14 jugadores
    addGuest or pickTeam: player dropped out find another; replacement for a player; player from another team
    addGuest or pickTeam: find a substitute; player ill need another one; get player from other team
    addGuest or pickTeam: necesito un sustituto
    changeEvent: move match to sunday; change kick off time; cambiar la hora del partido; reschedule a game
    changeWeekday: move training to another evening; new training day; cambiar el día de entrenamiento
    changeEvent: new time; wrong venue; cambiar de día el partido; edit event; match postponed to sunday
    changeEvent: change location of match; swap training times; change all trainings at once
    cancelEvent: ground closed; the hall is closed for two weeks; campo cerrado
    cancelEvent: cancel training; call off the match; suspender el partido; pitch is waterlogged
    enterResult: enter the score; who scored; add goals; poner el resultado; man of the match; goals
    enterResult: we won 3-1; result; final score; scorers; player of the match; apuntar goles; match score
    enterResult: log goals; add player of the match; meter el resultado
    attendanceReport or markAttendance: attendance; register; take attendance; pasar lista
    attendanceReport or markAttendance: tick off who is here; roll call; attendance list; who was there
    attendanceReport or markAttendance: present; lista de asistencia; atendance; check attendance
    attendanceReport or markAttendance: tick players; offline register; marcar quién ha venido
    collectChild or markAttendance: child picked up by somebody else; who collected the child
    collectChild or markAttendance: recogida de niños; note who picks up a child; other person collects child
    collectChild or markAttendance: quién recoge a un niño
    chargePlayers or teamPayments: match fee; charge players for the match; cobrar el partido
    chargePlayers or teamPayments: collect match fees; match money; who paid match fee
    chargePlayers or teamPayments: players must pay for the game; charge match fee; players pay match
    chargePlayers or teamPayments: cobrar a los que han jugado
    messageMany or startChat: write to the parents only; message all parents; escribir a los padres
    messageMany or startChat: tell the parents; email parents; group message; inform everyone
    messageMany or startChat: mandar mensaje a las familias; message only parents; contact parents
    messageMany or startChat: escribir solo a los padres
    poll: make a poll; ask which day is best; hacer una encuesta; vote on a date; survey
    poll: find a date for friendly; votar fecha; ask team for a date; three dates to choose
    poll: preguntar qué día les va bien
    attendanceReport: who trains least; attendance statistics; quién falta más a entrenar
    attendanceReport: how often did players come; training participation; lazy players; who was absent most
    attendanceReport: porcentaje de asistencia; who missed training most; asistencia de los últimos meses
    fixtures or importMatches: import fixtures; add all league matches; importar partidos de la liga
    fixtures or importMatches: upload fixtures; get league fixtures into calendar; import league
    fixtures or importMatches: meter el calendario de la liga
    graphics: picture for instagram; lineup graphic; imagen para redes sociales; make a poster; social media
    graphics: instagram; poster for match; cartel del partido; make image with lineup; social media post
    graphics: foto con la alineación
    addGuest or addMember: child wants to try out; trial training; niño viene a probar; invite a guest player
    addGuest or addMember: new kid; trial; test player; jugador nuevo; new child wants to try; trial session
    addGuest or addMember: un niño viene a probar
    makeCoach: add an assistant coach; somebody else looks after my team while i’m on holiday
    makeCoach: entrenador ayudante; share my team with a co-coach; substitute coach; co-trainer
    makeCoach: my assistant needs access; segundo entrenador; assistant; add second coach; holiday replacement
    makeCoach: me voy de vacaciones y dejo el equipo a otro; coach is ill; el entrenador está enfermo
    documents or media or newPost: share photos; upload photos of the tournament; subir fotos del torneo
    documents or media or newPost: where do i put team pictures; pictures; tournament photos; album
    documents or media or newPost: fotos del equipo; share tournament photos; photos for parents
    documents or media or newPost: compartir fotos
    playerInjury: injury; player is injured; lesión; remember injury
    playerInjury: note about injury; apuntar una lesión
    calendar or directions: address of the away match; where is the match; dónde es el partido
    lifts: who has room in the car; lift to the away game; compartir coche; carpool; who drives
    lifts: transporte al partido; who can drive; seats in cars; quién puede llevar coche
    teamStats: season statistics; top scorer; goleadores de la temporada; how many games have we won; stats
    teamStats: season summary; goals this season; estadísticas de la temporada
    matchReport: write a match report; escribir la crónica; report about the game
    calendar or clubFixtures: all matches this weekend; is the pitch free; partidos del fin de semana
    changeTeam: put a player in another team; remove player from team; quitar a un jugador del equipo
    addMember: invite a new player; add a player; añadir jugador
    eventDeadline: set a deadline for answers; automatic reminder; fecha límite para contestar
    addEvent or fixtures or importMatches: league schedule; import games; calendario de liga
    playerInjury: knee injury; hurt player; jugador lesionado
    clubQuestions or medicalList: medical info
    answerEvent or calendar or whoComes: who comes to training; see answers; quién no ha respondido
    calendar or directions or lifts: away match info; meeting point; dónde quedamos
    attendanceReport or teamStats: season numbers; number of goals this season; balance de la temporada
  `,
  player: `
    answerEvent: apologies for the annual meeting; send my apologies; excusar mi asistencia a la asamblea
    passOnTicket: lost my ticket; regalar mi entrada; give my pass to my brother
    captain: who is the captain; play as goalkeeper; quién es el capitán
    suspension: how long am I banned; appeal a red card; recurrir una sanción; who is the referee
    duties: swap my duty; exempt from duties; cambiar mi turno
    equipment: return borrowed equipment; what do I have on loan; devolver material
    personalRecords: belt exam; my ranking; mejor marca
    clubVote: vote at the general meeting; delegar mi voto
    chatLimits: voice message; translate a message; videollamada
    clubPapers: medical certificate expires; police check; caduca la licencia
    worries: coach touches me; el entrenador me toca; I want to die; quiero morirme
    worries: my father hits me; mi padre me pega; scared to go home
    worries: my child ran away; se ha perdido un niño
    worries: coach writes to me at night; an adult writes to me; un adulto me escribe
    myData: download my data; borrar mis datos
    clubhouse: door code; shower is cold; give my court to someone
    myPayments: season ticket; renovar el abono; fine; multa
    answerEvent: im not playing saturday; not free on sunday; no voy el jueves
    phoneCalendar: get the games on my calendar
    muteChat: get out of the group chat; they keep adding me to a group; me meten otra vez en un grupo
    teams: what team am i in
    amIPicked: am i playing sat; juego el domingo?; coach picked me?
    clubFixtures: who won yesterday; how did the kids do on saturday
    followMatch: live stream; is the game on tv
    whoElseComes: who else is coming; how many ppl coming; quien viene
    deleteMessage: delete message; borrar mensaje
    clubhouse: door code; how do I get into the changing room; código del vestuario
    clubhouse: book court; wifi password; key to gym; alquilar el local
    helpOut: become ref; help at the tournament; ayudar en el torneo
    membershipKind: take a break for 3 months; change to passive member
    leaveTeam: quit team; dejar el equipo; no quiero jugar mas
    blockUser: creepy message; someone keeps texting me
    leaveClub: quiero darme de baja en junio; no quiero seguir siendo socio
    joinLink: invite a friend; invitar a un amigo
    whoRunsClub: overcharged
    leaveClub: desapuntarme
    joinWithCode: rejoin
    buyTicket: plus one
    calendar: when is training; next match; cuándo entrenamos; training times; schedule; what time is the game
    calendar: when do we play; horario de entrenamiento; first training; when’s the next training
    calendar: primer entrenamiento
    answerEvent or calendar: say no to saturday; i can’t play; no puedo ir al entrenamiento; cancel my place
    answerEvent or calendar: i’m ill; absent; not available; no voy; confirm i’m playing; decline saturday
    answerEvent or calendar: say yes to sunday; decir que no al sábado
    away: on holiday for three weeks; i’m away in july; me voy de vacaciones; out for a month; vacation
    away: gone for 2 weeks; abroad; fuera de vacaciones; absent three weeks; I’m not here in august
    away: fuera tres semanas; not on thursdays; i can’t on thursdays any more; no puedo los jueves
    away: can’t come on Tuesdays; can’t make mondays
    calendar: what’s on friday; thursday; qué hay el martes
    myPayments: pay my membership; what do i owe; pagar la cuota; pay my fees; open payments; fee; pay money
    myPayments: pay club; open invoice; pagar; pay the bill; pay everything; pay with card; pay open invoices
    myPayments: pagar todo con tarjeta; social membership; pay social membership; cuota social
    receipts: receipt; proof of payment; recibo; invoice for work; what have i paid; bill as pdf
    receipts: confirmation of payment; justificante de pago; find receipt; my receipts; encontrar el recibo
    instalments or myPayments: pay in instalments; pagar a plazos
    phoneCalendar: matches in my phone calendar; outlook calendar; sincronizar calendario
    phoneCalendar: add to google calendar; ical; export calendar; put matches in my calendar; calendar sync
    phoneCalendar: partidos en mi móvil; print dates; print the fixture list; imprimir calendario
    changeDetails: change my phone number; new email address; cambiar mi teléfono; i moved house
    changeDetails: i lost my phone; chnage my number; new mobile; change email; edit my profile
    changeDetails: update address; nuevo correo; change login number; new phone; cambiar número
    changeDetails: my phone number has changed; nickname; change my name; cambiar mi nombre; apodo
    fewerNotifications: too many notifications; no notifications at night; quitar notificaciones
    fewerNotifications: stop notifications; notifications; mute at night; stop alerts
    fewerNotifications: silenciar notificaciones; less notifications; only match notifications
    fewerNotifications: menos notificaciones; no alerts during the night
    emailPreferences: unsubscribe from emails; stop emails; no quiero correos; too many emails; unsubscribe
    emailPreferences: no more mails; newsletter off; cancelar suscripción correo; no emails; stop the emails
    emailPreferences: dejar de recibir correos
    directions: how do i get to the away ground; address of the pitch; cómo llegar al campo; location of game
    directions: google maps; navigate to pitch; dónde se juega; way to away ground; adress of ground
    directions: dirección del campo visitante
    findMessage: old message from the coach; what did the coach write; buscar un mensaje
    startChat or whoRunsClub: write to my coach; message the trainer; escribir al entrenador; contact trainer
    startChat or whoRunsClub: talk to coach; send message; mandar mensaje
    switchClub: other club; change club; cambiar de club; my second club; i play in two clubs; otro club
    switchClub: see events of both clubs; events in two clubs on the same day
    switchClub: change between clubs; go to my other club; cambiar a mi otro club
    leaveClub: leave the club; cancel my membership; darme de baja; delete my account; quit; stop membership
    leaveClub: unregister; delete account; end membership; baja del club; cancel account; leave club
    leaveClub: I want to quit; quiero dejar el club; unsubscribe from club
    passOnTicket: give my ticket to a friend; pass on my ticket; dar mi entrada a un amigo
    buyTicket: ticket for somebody else; entrada para otra persona
    buyTicket: buy a ticket; ticket for a friend; comprar entradas; tickets for the ball; ball tickets
    buyTicket: buy entry for party; reservar entrada; ticket for me and a friend; ball ticket
    buyTicket: entrada para mí y un amigo
    whoRunsClub: who is the treasurer; treasurer; wrong bill; quién es el presidente; who can i ask
    whoRunsClub: contact the club; who is responsible; chairman; invoice is wrong; contacto del tesorero
    whoRunsClub: secretary; write to treasurer; my bill is wrong; escribir al tesorero
    whoRunsClub: wrong amount on my invoice
    clubExpenses: expenses; gastos; i paid out of my own pocket
    comingOfAge: i am 18 now; turned 18; my mother reads my messages; mis padres lo ven todo
    myStats: my goals; how many matches did i play; mis goles; my statistics; goals i scored; partidos jugados
    myStats: own goals and matches; how many goals do I have; mis partidos y goles
    logOut: log out; sign out; cerrar sesión; log of; logoff; exit app; salir; logout; log me out
    logOut: salir de la cuenta
    desktopLogin: use it on my laptop; log in on computer; entrar en el ordenador; open app on laptop
    desktopLogin: use on pc; abrir en el portátil
    changeLanguage: language; español; change language; idioma; spanish; castellano
    answerEvent or whoRunsClub: volunteer; help at the snack bar; ayudar como voluntario; offer help
    answerEvent or whoRunsClub: I want to help; help the club; quiero ayudar
    calendar or club or clubFixtures: what’s on in the club this month; club events; qué hay este mes
    calendar or club or clubFixtures: what happens in the club this month; events this month
    calendar or club or clubFixtures: actividades del mes
    teams: find a team; join a team; encontrar un equipo; start playing; other teams; teammates
    teams: find team for adults; compañeros
    blockUser: block someone; somebody is bullying me; bloquear a alguien; report a member; harassment; bully
    blockUser: unblock somebody; desbloquear a alguien
    blockUser: unwanted messages; me molestan; block a person; someone annoys me; bloquear
    muteChat: leave a group chat; salir de un chat; chat is annoying; too many chat messages; quit group
    muteChat: leave conversation; leave chat; chat annoys me; salir del grupo
    largeText: bigger letters; font size; letra más grande; text too small
    joinWithCode: team code; enter code; tengo un código
    payLater: can’t afford the fee; more time to pay; descuento para estudiantes; student discount
    refund or whoRunsClub: refund; i paid twice; devolución
    membershipCard: membership card; carné de socio; member number; member id; carnet
    cancelEvent: cancel training
    paymentMethods: change credit card; new bank details; cambiar tarjeta; delete card
    instalments or myPayments or payLater: monthly payment of membership; pay membership monthly
    instalments or myPayments or payLater: pagar la cuota mes a mes
    chats or findMessage: coach’s message about the tour; find message
    teams or whoRunsClub or tryOut: find a team that fits me
    joinWithCode or teams: join another team; apuntarme a otro equipo
  `,
  parent: `
    playingTime: my son never plays; change coach; mi hija siempre está en el banquillo
    eventFull: waiting list; lista de espera
    childChats: read my son’s messages; my son should not chat; quién escribe a mi hija
    collectChild: stop a parent from driving my child; let my child go home with a friend
    tryOut: trial training; entrenamiento de prueba
    whoRunsClub: coach won’t reply; can’t reach the coach
    splitBill: my ex should pay too; two kids one bill
    lifts: no tenemos coche el domingo; quien puede llevar a mi hijo el sabado
    collectChild: can my sister pick him up; puede recogerlo su abuelo
    clubQuestions: where do i write his allergy; waiver
    directions: address for the tournament; donde es el entreno
    photoConsent: no quiero que suban fotos
    childLeaves: my kid hates it and wants to quit; mi hija quiere dejar el futbol
    worries: my kid was pushed by another kid; other kids laugh at my son; kid is afraid of another player
    changeTeam: is my child old enough for u12; mi hija quiere cambiarse de equipo
    startChat: my daughter wants to be goalie; want to speak with the trainer about my son
    wrongBill: why was i charged twice; got a reminder but i paid; me cobraron dos veces; charged wrong amount
    payOtherwise: pay cash; bizum; puedo pagar en mano; iban of the club
    splitBill: split the bill with my ex; split pizza bill
    eventReminder: remind me of training; my son forgets training; avísame del partido el día antes
    undecided: i don’t know yet; not sure if we can come; no sé si podemos ir
    relativePays: pay for grandson; pagar a mi nieta; grandad wants to pay; membership as a present from grandma; los abuelos pagan la cuota
    paymentFails: no me deja pagar; my card doesn’t work
    changeOrder: swap shirt size; talla camiseta; kid outgrew her uniform
    askTeam: lost jacket; my son forgot his jacket on the bus; perdio la chaqueta; sell old cleats
    eventInfo: what to bring; is training on during holidays; a que hora recojo a mi hijo; que pasa si llueve
    answerEvent: emma cant come tomorrow; no puedo ir a la reunion; my kid threw up not coming; im running 10 min late
    worries: coach yelled at my daughter; le pegan a mi hijo; parent yelling at me; quiero quejarme
    accident: my daughter broke her wrist; parte de accidente; concussion form
    clubPapers: insurance number; necesito un certificado para el cole; license expired
    nothingArrives: didn’t get the email; no me llega nada de la app; my wife doesn’t get the messages
    missingTeam: i don’t see my team; can’t see my kid; no veo mi equipo
    noPassword: forgot password; no puedo entrar en la app; no me ha llegado el codigo
    seePhotos: pictures from the tournament; donde veo las fotos; download photos
    calendar: when is soccer practice; when is the team photo; cuando es la cena del club; a que hora juega mi nieta
    nextSeason: register for next season; apuntar a mi hijo para el año que viene
    installApp: how to install app; instalar app
    payLater: sibling discount; financial aid; descuento hermanos
    startChat: number of the coach; teléfono del entrenador
    whoSeesDetails: who may see phone numbers; quién ve mi teléfono
    photoConsent: under 18 photo rules; fotos de menores
    darkMode: dark mode; modo oscuro
    documents: insurance; seguro
    answerEvent: poorly; my son comes late to training; mi hija llega tarde al entrenamiento; tea hut rota; tuck shop rota
    photoConsent: no pictures online
    removeGuardian: who can see my kids
    childLeaves: my son leaves the club at the end of the season
    shareEvent: grandma takes the children to training; share times with grandparents; share a match
    shareEvent: enviar la hora a los abuelos
    comingOfAge: my son is 18 now; mi hijo ya tiene 18 años
    childLeaves: my child stops playing; my son stops playing; my son leaves the club; mi hijo deja de jugar; dar de baja a mi hija
    addFamily: register both children; add my daughter; apuntar a mi hijo; add the other parent
    addFamily: my husband wants to see everything; add second child; register kids; my wife needs access
    addFamily: partner access; dar de alta a mi hijo; invite dad; register two children; second parent access
    addFamily: registrar a mis dos hijos; father should also see everything
    answerEvent: answer for both kids; my son is sick; mi hijo está enfermo; child can’t come to training
    answerEvent: son has fever; not coming to training; sign off my child; mi hija no puede ir
    calendar: where does my child have to be; when does my daughter play; a qué hora juega mi hija
    calendar: kids schedule; saturday plan; partidos de mis hijos; where must my kids be on saturday
    calendar: times for saturday; dónde tienen que estar mis hijos el sábado
    myPayments: pay for both children; pagar lo de los niños; pay for both kids; pagar por mis hijos
    photoConsent: no photos of my child; photo permission; no quiero fotos de mi hija
    photoConsent: pictures of my kid online; forbid photos; picture rights; don’t publish my son
    photoConsent: prohibir fotos; don’t want photos of my child published; photos of one child not allowed
    photoConsent: que no publiquen fotos de mi hijo
    collectChild: grandmother collects my child; pick up by grandma; la abuela recoge al niño
    collectChild: who may collect my son; someone else picks up my son; neighbour takes my child home
    collectChild: grandpa pick up; recoge otra persona; grandma picks up child; grandmother collects
    collectChild: mi madre recoge al niño
    changeTeam: my child changes team; move my son to another team; cambiar de equipo; other age group
    changeTeam: wants to play in another team; subir de categoría; child changes to another team; switch team
    changeTeam: mi hijo cambia de equipo
    childAccount: my son wants his own account; own login for my daughter; cuenta propia para mi hijo
    childAccount: phone for my son; daughter turns 16; teenager login; own account for child
    childAccount: account for 16 year old; mi hijo quiere su propia cuenta
    childLeaves or deleteMember or leaveClub: my child stops playing; take my daughter out of the club
    childLeaves or deleteMember or leaveClub: mi hijo deja el equipo; son quits football; cancel child’s membership
    childLeaves or deleteMember or leaveClub: mi hija ya no juega; child stops; one child leaves; mi hijo se da de baja
    clubQuestions: allergies of my child; allergies; medical form; alergias de mi hija; asthma; nut allergy
    clubQuestions: emergency contact; medical details; ficha médica
    answerEvent or buyTicket: sign up for the trip; pay the deposit for the trip; apuntarse al viaje
    removeGuardian: separated from my husband; remove my ex; mi ex no debe ver nada; divorced
    removeGuardian: ex-husband access; custody; quitar acceso al padre; new partner must not see child
    removeGuardian: we are separated; estamos separados
    deleteMember or myProfile: what data does the club have about my child; delete my child’s data
    deleteMember or myProfile: qué datos tiene el club
    changeLanguage: spanish; en español; newsletter in spanish; app in spanish; quiero la app en español
    receipts: receipt for the tax office; factura
    changeDetails: correct birthday; wrong date of birth
    answerEvent or buyTicket or myPayments: weekend trip; excursión
    tripPermission: permision slip; tournament trip permission; autorización viaje; permission slip
    answerEvent or calendar: answer for both children this week; reply for kids; responder por los niños
    answerEvent or startChat: child is ill tell coach; kid sick; avisar de que mi hijo está enfermo
    buyTicket or myPayments: pay deposit
    tripPermission: sign for a trip; firmar para el viaje
  `,
  volunteer: `
    helpOut or answerEvent: help at the festival; join the helpers; quiero echar una mano
    answerEvent: can’t do my shift; swap shift; no puedo ir
    findHelpers: need more helpers
    calendar: what time is my shift; a qué hora es
    missingRights: why can’t I see this; no tengo permiso
    whoRunsClub: contact the organiser; press contact
    workingHours: volunteer hours; do I get paid
    directions: parking; dónde aparco
    makeAdmin or clubRoles: step down from the board
  `,
  webmaster: `
    websitePages: write an article; new page on the website; escribir un artículo; article with photos
    websitePages: change training times on the website; photo gallery; faq page; write about match
    websitePages: create page; change text on website; horarios de entrenamiento en la web; q&a
    websitePages: write article about sunday; page about summer camp; change training times
    websitePages: add photos to gallery; crear una página para el campamento
    sponsors or websiteSponsors: add a sponsor; new sponsor with logo; añadir patrocinador; sponsor banner
    sponsors or websiteSponsors: new partner; logo de patrocinador; put new sponsor on website
    sponsors or websiteSponsors: sponsor with logo and link; nuevo patrocinador
    unpublish: remove a photo from the website; take down a picture; published by mistake
    unpublish: quitar una foto de la web; delete picture; mother wants photo deleted; undo; borrar foto
    unpublish: take photo down; undo publish; remove article; retirar una foto
    websiteEditor: how many people visit the website; website statistics; visitas de la web; visitors
    websiteEditor: analytics; page views; estadísticas de la web; how many readers; website visitors
    websiteEditor: cuántos leen la web
    websiteSettings: domain; contact form email; dominio de la web
  `,
};
/**
 * Derived from the table, so a new person in `phrases` won't compile until `people` has a matching
 * record. The broad test also takes its cases from these keys, which means that the new person is
 * tested without further changes.
 */
type PersonName = keyof typeof phrases;

/**
 * The order matters, because the position of a name becomes the id of its team: “Men’s 1sts” is 1,
 * “Women’s 2nds” is 4 and “Under 12 Otters” is 5. The records in `people` refer to teams by these
 * numbers, and one test expects a path that ends in 4. Add new teams at the end, or those numbers
 * will point to other teams.
 */
const teamNames = [
  'Men’s 1sts',
  'Men’s 2nds',
  'Women’s 1sts',
  'Women’s 2nds',
  'Under 12 Otters',
  'Under 14 Herons',
];
/**
 * The labels differ only in id and name. They reach the search in two ways, through
 * `ContactLabelService` and through `rightsOf`, and both must get the same list so that a person’s
 * rights refer to teams which the search knows. The cast through `unknown` allows a partial label,
 * so the compiler won’t report a field that the search starts to need later.
 */
const labels = teamNames.map(
  (name, index) =>
    ({
      contactLabelId: index + 1,
      parentContactLabelId: 20,
      name,
      displayTeam: true,
      deletedDate: -1,
      archiveSeasonId: -1,
    }) as unknown as ContactLabel,
);
/**
 * Puts someone in a team, either as a manager or as an ordinary member. The id should be one of
 * those in `labels`, so from 1 to 6. In `people` only the coach is placed with `true`; everyone in
 * `members` is an ordinary member.
 */
const placeIn = (contactLabelId: number, isManager: boolean) =>
  ({ contactLabelId, deletedTimestamp: -1, clubRole: { isManager } }) as unknown as AddressLabel;

/**
 * What separates these people is the data from which `rightsOf` works out their rights, not a list
 * of rights written down here. The administrator has a flag on the person itself, while the
 * treasurer and the webmaster have theirs inside `address`. The coach manages team 4, the player
 * belongs to teams 1 and 2, and the parent has a dependant. The treasurer has no `addressLabels`
 * at all and the volunteer has an empty list, so both shapes go through the code.
 */
const people: Record<PersonName, Person> = {
  administrator: { voucherAdministrator: true, addressLabels: [placeIn(1, false)] },
  treasurer: { address: { clubAccesses: { access: { isTreasurer: true } } } } as unknown as Person,
  coach: { addressLabels: [placeIn(4, true)] },
  player: { addressLabels: [placeIn(1, false), placeIn(2, false)] },
  parent: { addressLabels: [placeIn(5, false)], dependants: { 1: { 2: { userAccountId: 2 } } } } as Person,
  volunteer: { addressLabels: [] },
  webmaster: { address: { isWebmaster: true }, addressLabels: [placeIn(3, false)] },
};

/**
 * Some of these names are also words in the phrases: “bill” and “ticket” are things people pay and
 * buy, “mark” is in “mark as paid”, and “field” is in “add a field to the form”. The search
 * therefore has contacts that can match the same words as pages do. “Ana Ruiz” and “Anna Marsh”
 * are close to each other, and two tests depend on “Ana Ruiz” being here.
 */
const memberNames =
  'Ana Ruiz,Anna Marsh,Grace Field,Mark Penny,Bill Ticket,Harriet Marsh,Wren Ito,Bo Li'.split(',');
/**
 * The ids run from 1 to 8, which keeps them apart from the id 99 that `openSearch` gives to the
 * person who searches.
 */
const members = memberNames.map((name, index) => {
  // Only the first two words are kept, so a name in the list above needs exactly one space. A
  // third word would be dropped without an error.
  const [firstName, lastName] = name.split(' ');
  // The remainder spreads the members over the teams and starts again after the last one. With 8
  // members and 6 teams, Wren Ito at index 6 gets 6 % 6 + 1 = 1, and Bo Li at index 7 gets team 2.
  // Adding 1 is needed because the team ids start at 1.
  const addressLabels = [placeIn((index % labels.length) + 1, false)];
  // `address` is an empty object rather than missing. As with the labels, the cast hides which
  // fields of a full `Contact` are absent.
  return { userAccountId: index + 1, firstName, lastName, address: {}, addressLabels } as unknown as Contact;
});

/**
 * The property names have to be the codes in `Language`, because `translate` and the last test use
 * a language directly as the key.
 */
const dictionaries = { en, es };
/**
 * Does the work of `LanguageService.text` with the real translations, so that the index holds the
 * words people see in the app. It walks a dotted key through each area and takes the first string
 * it finds. For “teamPage.attendanceReport” it looks for the group “teamPage” and then for
 * “attendanceReport” inside it.
 */
function translate(language: Language, key: string, values: Record<string, string> = {}): string {
  // A key without a dot gives a path with one step, which finds a text at the top level of an
  // area.
  const path = key.split('.');
  // Most of the walks can end in `undefined`, since a group needn’t exist in an area. The optional
  // chaining lets such a walk run on to its end instead of throwing at the next step. A key that
  // stops at a group yields an object, which the check for a string passes over. If two areas have
  // a text under the same key, the earlier area wins.
  const found = dictionaries[language]
    .map((area) => path.reduce<unknown>((group, name) => (group as Record<string, unknown>)?.[name], area))
    .find((text) => typeof text === 'string');
  // An unknown key comes back as it is, so a missing translation shows up as a key in the results
  // and not as an exception. Placeholders are filled from `values`: “Hello {name}” with `name` set
  // to “Ana” becomes “Hello Ana”. A placeholder without a value disappears.
  return String(found ?? key).replace(/{(\w+)}/g, (_, name: string) => values[name] ?? '');
}

/** Returns a function that searches as this person. It returns the results in the order in which the app shows them. */
async function openSearch(person: Person, language: Language) {
  // The id is set before the spread, so a person with an id of their own would keep it. None of
  // the records in `people` has one, which makes everybody 99 here.
  const user = { userAccountId: 99, ...person };
  // Both parameters are `unknown`, so the fakes below aren’t compared with the real services. If
  // the search begins to call another method of one of them, that shows only when a test runs.
  const provide = (token: unknown, useValue: unknown) => ({ provide: token, useValue });
  // `TestBed` refuses a new configuration once something has been injected. The reset also
  // discards the previous `OmniSearchService`, so no index, rights or results of one person can
  // leak into the search of the next.
  TestBed.resetTestingModule();
  // Only what surrounds the search is replaced; `OmniSearchService` isn’t in this list and is the
  // real one. The observables made with `of` emit as soon as they are subscribed to and then
  // complete, so contacts, labels and rights are there from the start and don’t change during a
  // test. `NEVER` for the club changes means that no switch to another club is ever announced.
  TestBed.configureTestingModule({
    providers: [
      provide(AREA_SLOTS, []),
      provide(UserAccountService, {
        clubService: {
          currentClubChanges: NEVER,
          // The club setting for documents is switched on. Several phrases in the table expect the
          // entry `documents`, and so does the test for half-typed words.
          getCurrentClub: () => ({
            club: 'reeds',
            addressBookId: 1,
            clientSettings: { customise: { clubDocuments: true } },
          }),
        },
        // Returns the same object on each call, so code that compares users by reference sees no
        // change.
        getCurrentUser: () => user,
      }),
      provide(AnalyticsService, { emitEvent: vi.fn() }),
      provide(AddressBookService, { full2022AddressBookReady: of(true), getContactSync: () => undefined }),
      provide(ChatService, {
        // There are no chats, so nothing competes with pages and contacts from that side. The list
        // is emitted empty rather than withheld, because an observable that never emitted could
        // keep code that combines several sources waiting.
        getViewConversations: () => of([]),
        chatsReady2022: of(true),
        // Ignores whatever conversations it is given and resolves to an empty list. It is
        // asynchronous, so code that continues after it runs later than the call to `buildIndex`;
        // that is one reason why the search has to be awaited below.
        withNewestMessages: async () => [],
      }),
      provide(ContactLabelService, { currentContactLabels: of(labels) }),
      provide(ContactLabelUtilsService, { buildUserTeamList: () => [] }),
      provide(ContactsListService, { viewContacts: of(members) }),
      provide(RightsService, {
        rightsChanges: of(rightsOf(person, labels)),
        // Goes together with `rightsChanges` above, which emits the rights at once. The rights
        // come from the real `rightsOf`, so a change to that function can change which results
        // these tests get.
        areRightsLoaded: () => true,
      }),
      provide(LanguageService, {
        current: signal(language),
        // Nothing is left to load, as both languages were imported at the top of the module.
        loadAllTexts: async () => undefined,
        // The language is fixed when the search is opened. Setting the `current` signal later
        // wouldn’t change these texts, so a test for another language has to open a new search.
        text: (key: string, values?: Record<string, string>) => translate(language, key, values),
      }),
      provide(ResolutionService, { isMobileResolution: false }),
    ],
  });
  // Has to come after the configuration, since injecting creates the service with the providers
  // above. A test can inject the same instance again until the next reset, as the one about unsure
  // results does.
  const search = TestBed.inject(OmniSearchService);
  // Each emission replaces this list, and the function returned below reads it through the
  // closure. It therefore holds the results of the latest search and not a collection of all of
  // them.
  let results: SearchResult[] = [];
  // Starts as `false`, so that the wait below can’t succeed before the service has emitted
  // anything.
  let isReady = false;
  // Subscribes before the index is built, so no emission from the build is missed. From here on,
  // the two variables above are written only in this callback.
  search.results.subscribe(({ autoComplete, notReady }) => {
    results = autoComplete;
    // The service reports the opposite, and a missing `notReady` counts as ready.
    isReady = !notReady;
  });
  // Runs pending signal effects now. There is no component in these tests whose rendering would
  // trigger them, and the index should be built after they have run.
  TestBed.tick();
  search.buildIndex();
  // A trial search, which shows when the index can be used. The word must find something for each
  // person in `people`, because the wait below asks for at least one result. With a word that
  // someone can’t find, each test for that person would run into the time limit.
  search.autoComplete('calendar');
  // `vi.waitFor` repeats the check until it no longer throws, for up to 10 seconds. Being ready
  // isn’t enough: `isReady && results.length` is still 0, and so not truthy, while the trial
  // search has no results. If the time runs out, the failed expectation is thrown and the test
  // ends here, before any phrase is tried.
  await vi.waitFor(() => expect(isReady && results.length).toBeTruthy(), 10_000);
  // The order in which the sections are shown, whatever order the service emits them in. Several
  // tests rely on pages being first. A result with a type that isn’t in this list is dropped, so a
  // new type has to be added here before the tests can see it.
  const sections: SearchResult['type'][] = ['page', 'contact', 'chat', 'message', 'helpCenter'];
  // Works only once the index is ready, which the wait above ensures. It returns a plain list
  // instead of a promise, so the tests can call it for many phrases in a row.
  return (text: string) => {
    // The next line reads `results` straight away. This needs `autoComplete` to emit before it
    // returns; if it waited first, for example to debounce typing, each call would return the
    // results of the previous text.
    search.autoComplete(text);
    // Keeps the ranking of the service inside each section and only puts the sections in order. If
    // the service emits contact A, page B, contact C and page D, the list becomes B, D, A, C.
    return sections.flatMap((section) => results.filter(({ type }) => type === section));
  };
}

/**
 * If two entries had the same name, the later one would replace the earlier one here. The last
 * test compares the size of this map with the number of entries to rule that out.
 */
const entriesByName = new Map(searchEntries.map((entry) => [entry.name, entry]));

/** Reads the lines of a person, such as "teams or club: find a team; other teams". */
function readPhrases(name: PersonName): { text: string; entries: SearchEntry[] }[] {
  // Trimming removes the line break after the opening backtick and the indentation before the
  // closing one. Without it, the first and the last line would be blank and the lookup below would
  // throw for an entry without a name.
  const lines = phrases[name].trim().split('\n');
  return lines.flatMap((line) => {
    // The separator is a colon with a space, and only the first two parts are used. A phrase that
    // contained a colon and a space itself would be cut off there, and the other phrases after it
    // on that line would be lost.
    const [entryNames = '', texts = ''] = line.trim().split(': ');
    // The spaces around “or” belong to the separator, so names that contain these letters, such as
    // `orders` or `sponsors`, stay whole. All names on a line are equally good answers; their
    // order has no meaning.
    const entries = entryNames.split(' or ').map((entryName) => {
      const entry = entriesByName.get(entryName);
      // A mistyped or renamed entry stops the test with its name. If it were skipped, its phrases
      // would only count as misses, and a few of those are allowed.
      if (!entry) throw new Error(`No area has an entry ${entryName}`);
      return entry;
    });
    // All phrases on a line share one list of entries. “orders or products: order jackets for the
    // club; who picked up jacket; pedir chaquetas del club” gives three phrases, each with the
    // same two entries. An entry may have several lines, and a phrase that is there twice, such as
    // “door code” for the player, counts twice.
    return texts.split('; ').map((text) => ({ text, entries }));
  });
}

/** One of this number of phrases may lead somewhere else. A new entry can have the same words as an older one. */
const PHRASES_PER_MISS = 40;

// Runs once for each pair of person and language. The phrases aren’t separated by language, so
// Spanish phrases are also typed while the app is in English, and English ones while it is in
// Spanish. The search has to lead to the right entry in both cases.
it.each(
  (Object.keys(phrases) as PersonName[]).flatMap((name) => languages.map((language) => ({ name, language }))),
)('leads a $name ($language) to what they want to do', async ({ name, language }) => {
  // One search serves all phrases of the person, as building the index for each of them would be
  // slow. This is possible because every call replaces the results of the one before.
  const search = await openSearch(people[name], language);
  const allPhrases = readPhrases(name);
  const misses = allPhrases.filter(({ text, entries }) => {
    // The check of `type` comes first, as it narrows the result to one whose `data` has an
    // `entryName`. A contact or a chat can’t count as the wanted answer, even if its name fits the
    // phrase.
    const isWanted = (result: SearchResult) =>
      result.type === 'page' && entries.some(({ name: entryName }) => entryName === result.data.entryName);
    // The wanted entry must be among the first three results; in fourth place it counts as a miss.
    // For a phrase with several entries, one of them is enough. Pages come before the other
    // sections, so contacts can’t push a page out of these three places.
    return !search(text).slice(0, 3).some(isWanted);
  });

  // This is a fraction and isn’t rounded. The 18 phrases of the volunteer give 18 / 40 = 0.45, so
  // a single miss is too many. The 51 phrases of the webmaster give 1.275, so one miss passes and
  // two fail. Adding phrases for a person slowly raises the number of misses allowed.
  const maxMisses = allPhrases.length / PHRASES_PER_MISS;
  // Comparing lists instead of numbers makes a failure print the phrases that went wrong. It lists
  // all of them, not just those above the limit. Up to the limit, the comparison is between two
  // empty lists and the misses aren’t reported.
  expect(misses.length > maxMisses ? misses.map(({ text }) => text) : []).toEqual([]);
});

// Stricter than the test above: there is no tolerance, and only the first place counts. `as const`
// keeps each person as a literal type, which is needed to use it as a key of `people`. The
// administrator’s “new email address” should lead to their own details, although the same person
// can also change the address of the club.
it.each([
  { person: 'administrator', text: 'cancel our subscription', entryName: 'deleteClub' },
  { person: 'coach', text: 'cancel sunday’s game', entryName: 'cancelEvent' },
  { person: 'player', text: 'change my shirt number', entryName: 'shirtNumbers' },
  { person: 'administrator', text: 'new email address', entryName: 'changeDetails' },
  { person: 'treasurer', text: 'change membership price', entryName: 'products' },
] as const)('first shows a $person who types “$text” the entry with exactly these words', async (example) => {
  // All examples are in English, and each one opens a search of its own, as the person differs.
  const search = await openSearch(people[example.person], 'en');
  // Without any result, the optional chaining gives `undefined`, and the expectation fails with a
  // readable message instead of a type error. Only `entryName` is compared, so other fields of the
  // page may change freely.
  expect(search(example.text)[0]?.data).toMatchObject({ entryName: example.entryName });
});

it('first shows a player who types “tickets” how to buy them, and then who sells them', async () => {
  const search = await openSearch(people.player, 'en');
  // The cast is meant for pages. A contact in the list would yield `undefined` here, but it would
  // come after the pages and so can’t take a place from them.
  const entryNames = search('tickets').map(({ data }) => (data as PageRecord).entryName);
  // `toEqual` on the first two results also checks their order. A player mostly wants to buy a
  // ticket, and `sellTickets` must still follow directly behind.
  expect(entryNames.slice(0, 2)).toEqual(['buyTicket', 'sellTickets']);
});

it('finds a member called Ana first, and no page with a word that only begins like this name', async () => {
  // Uses the administrator and Spanish, so that the index contains the Spanish texts and whatever
  // pages this person may see.
  const search = await openSearch(people.administrator, 'es');
  // This also proves that no page was found. `openSearch` puts all pages before the contacts, so a
  // single page that matched “ana” would be in the first place. The lower-case text shows that
  // capitals don’t matter.
  expect(search('ana')[0]).toMatchObject({ type: 'contact', data: { firstName: 'Ana' } });
  // With the surname added, the same contact must still come first. Here too, one page that
  // matched either word would make the test fail.
  expect(search('Ana Ruiz')[0]).toMatchObject({ type: 'contact', data: { firstName: 'Ana' } });
});

// The words double as the names of the expected entries, so a new word works only if an entry has
// exactly this name.
it.each([
  { word: 'calendar', firstLetters: 3 },
  { word: 'documents', firstLetters: 3 },
  { word: 'settings', firstLetters: 3 },
])('finds the page “$word” while people are still typing', async ({ word, firstLetters }) => {
  const search = await openSearch(people.player, 'en');
  // Goes through each stage of typing, including the complete word. For “calendar” that is “cal”,
  // “cale” and so on up to all 8 letters, which makes 6 searches. Checking each length catches a
  // page that appears after three letters and vanishes again after five.
  for (let length = firstLetters; length <= word.length; length++) {
    const pages = search(word.slice(0, length)).map(({ data }) => (data as PageRecord).entryName);
    // Other pages may begin with the same letters, so the wanted page only has to be among the
    // first three.
    expect(pages.slice(0, 3)).toContain(word);
  }
});

it('doesn’t offer players what only managers can do, unless it says whom to ask', async () => {
  const search = await openSearch(people.player, 'en');
  // Compares translation keys instead of visible titles, so rewording the title doesn’t affect
  // this check. If the key itself is renamed, it has to be changed here as well, because the
  // expectation below would pass with any key that isn’t found.
  const titles = search('attendance report').map(({ data }) => (data as PageRecord).headingTranslateString);
  expect(titles).not.toContain('teamPage.attendanceReport');
  // What a player gets in place of the action: a result that says who can do it and opens a chat
  // through `startChat`. The description is the visible English text, with a curly apostrophe, so
  // the test depends on that wording and on the language “en”.
  const askCoach = { description: 'Your team’s coach or manager can do this.', funcName: 'startChat' };
  // Two places rather than one, as another page may fit “cancel training” equally well for a
  // player.
  const firstResults = search('cancel training').slice(0, 2);
  // `objectContaining` compares only the description and the function name, so the record may have
  // more fields.
  expect(firstResults.map(({ data }) => data)).toContainEqual(expect.objectContaining(askCoach));
});

it('leads a coach who types “members” to all members, and not to memberships', async () => {
  const search = await openSearch(people.coach, 'en');
  // “members” and “membership” begin with the same letters, so a search that accepts the
  // beginnings of words could easily put the wrong one first. The entry for the list of all
  // members is called `contacts`.
  expect(search('members')[0]?.data).toMatchObject({ entryName: 'contacts' });
});

it('leads a coach of one team to the page of this team', async () => {
  const search = await openSearch(people.coach, 'en');
  // The 4 at the end is the team that the coach manages in `people`, which is “Women’s 2nds”. A
  // general page for attendance without a team id wouldn’t pass. If the coach is given another
  // team there, this path has to change too.
  expect(search('attendance report')[0]?.data).toMatchObject({ appPath: '/app/club/attendance/4' });
});

// The first two texts share a word or two with real phrases, such as “swap” and “van”, but nothing
// in the app answers them. The other three must count as a good fit in spite of a spelling
// mistake, an unfinished word, or a match that is a person and not a page.
it.each([
  { text: 'swap my llama', isUnsure: true },
  { text: 'our van has a flat tyre', isUnsure: true },
  { text: 'how do i cancell training', isUnsure: false },
  { text: 'cancel tr', isUnsure: false },
  { text: 'ana ruiz', isUnsure: false },
])('says whether anything fits “$text” well', async ({ text, isUnsure }) => {
  const search = await openSearch(people.player, 'en');
  // The list it returns isn’t needed. The call is there to make the service search for the text,
  // so that its latest emission belongs to this text.
  search(text);
  // Returns the instance that `openSearch` created, since the `TestBed` hasn’t been reset in
  // between.
  const { results } = TestBed.inject(OmniSearchService);
  // The search has already emitted by now. `results` therefore has to repeat its latest value to a
  // new subscriber; otherwise `firstValueFrom` would wait for a search that nobody starts.
  expect(await firstValueFrom(results)).toMatchObject({ isUnsure });
});

it('has a title and a text for each entry, and names only buttons that exist', () => {
  // The cast gives both JSON files the same loose type, in which any entry may be absent. With
  // their exact types, looking up an entry by an arbitrary name wouldn’t compile.
  const textsByLanguage = { en: findEnglish, es: findSpanish } as Record<Language, FindTexts>;
  // Problems are collected instead of failing at the first one, so one run shows everything that
  // has to be corrected in both translations.
  const faults: string[] = [];
  for (const language of languages) {
    // Holds every string of the app in this language, however deeply it is nested. It is a set
    // because each quoted label below is looked up in it. It is made anew for each language, so a
    // Spanish text has to quote the Spanish label.
    const knownTexts = new Set(dictionaries[language].flatMap((area) => allTexts(area)));
    const texts = textsByLanguage[language];
    for (const { name, title, text } of searchEntries) {
      // A title or text on the entry itself goes before the one in the JSON file. An entry with
      // both of its own needs nothing in the file, and one with only a title still needs a text
      // there. An empty string counts as lacking.
      const hasTexts = (title ?? texts[name]?.title) && (text ?? texts[name]?.text);
      if (!hasTexts) {
        faults.push(`${name} lacks a text in ${language}`);
      }
      // Finds what stands between curly quotation marks, such as “Save” in a text that tells
      // people to press it. The first element of each match includes the marks and is skipped.
      // Straight quotation marks aren’t recognised, so a label inside them goes unchecked. An
      // entry without a text in the file gives no matches here.
      for (const [, label = ''] of (texts[name]?.text ?? '').matchAll(/“([^”]+)”/g)) {
        // The label must equal a complete text of the app, with the same capitals and punctuation;
        // being part of a longer sentence isn’t enough. If a button is renamed, the instructions
        // that quote its old name are reported here.
        if (!knownTexts.has(label) && !searchKeywords.includes(label)) {
          faults.push(`${name} names “${label}”, which the app doesn’t have`);
        }
      }
    }
  }
  // On failure, the difference from the empty list shows each fault as a sentence.
  expect(faults).toEqual([]);
  // Smaller than the number of entries if two of them share a name. The phrases and the texts in
  // the JSON files are found by name, so a shared name would make both ambiguous.
  expect(entriesByName.size).toBe(searchEntries.length);
});

/**
 * `Partial` makes a missing entry part of the type, so the compiler insists on the optional
 * chaining in the test above.
 */
type FindTexts = Partial<Record<string, { title?: string; text?: string }>>;
/** Words for the search in the members centre. They are the same in all languages. */
const searchKeywords = ['hasMedicalData', 'isFirstAider'];

/**
 * Collects the strings from nested groups in one flat list: `{ a: 'x', b: { c: 'y' } }` gives “x”
 * and “y”. Each level flattens the lists of the level below it. Values must be strings or objects,
 * as `Object.values` throws for `null`. It may stand below the test that uses it, because tests
 * run only after the whole module has been evaluated.
 */
const allTexts = (texts: object): string[] =>
  Object.values(texts).flatMap((text: string | object) => (typeof text === 'string' ? text : allTexts(text)));
