interface PositionCallbacks {
  onSuccess(position: GeolocationPosition): void;
  onError?(error: GeolocationPositionError): void;
}

/** The current position of the device. */
export class DevicePosition {
  get = ({ onSuccess, onError }: PositionCallbacks): void =>
    navigator.geolocation.getCurrentPosition(onSuccess, onError);
}
