/** The flight ticket classes. */
export const travelTickets = ["standard", "private", "wlt", "business"] as const;

export type TravelTicket = (typeof travelTickets)[number];
