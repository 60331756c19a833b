import os from 'node:os'

const UNSET_MAC = '00:00:00:00:00:00'

/** The hardware address of the first network interface that leads out of the machine; empty when there is none. */
export function getPrimaryMacAddress(
  interfaces: ReturnType<typeof os.networkInterfaces> = os.networkInterfaces(),
): string {
  const addresses = Object.values(interfaces)
    .flatMap((list) => list ?? [])
    .filter(({ internal }) => !internal)
  return (
    addresses.map(({ mac }) => (mac ?? '').trim().toLowerCase()).find((mac) => mac !== '' && mac !== UNSET_MAC) ?? ''
  )
}
