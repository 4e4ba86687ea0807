/** The flight ticket classes. */
export const travelTicketNames = ["standard", "private", "wlt", "business"] as const;

export type TravelTicket = (typeof travelTicketNames)[number];
