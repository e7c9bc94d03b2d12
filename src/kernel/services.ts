/**
 * Every service of the application by its name. A module adds its own beside the class:
 *
 *   declare module '@/kernel/services' { interface Services { $qxEvents: Events } }
 *
 * A service receives this view in its constructor and asks it for others when it needs them,
 * so that services may need each other.
 */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- filled by the modules
export interface Services {}

export type ServiceName = keyof Services & string

export type ServiceClass<T = unknown> = new (qx: Services) => T
