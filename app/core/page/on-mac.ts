/** Keys go by other names there. */
export const onMac: boolean = /mac/i.test(navigator.platform);
